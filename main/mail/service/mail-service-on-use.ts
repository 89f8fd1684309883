import { setTimeout as delay } from 'node:timers/promises';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { MailAccess } from '../access/mail-access.ts';
import type { MailServiceContext } from './mail-service-context.ts';

/** The page requests stored and current mail at the same time. This delay lets the stored mail be answered first. */
const HEAD_START_MS = 300;

/**
 * Loads the IMAP and SMTP code, more than half of the whole process, only when a server is needed. The window is open
 * by then.
 */
export function createMailServiceOnUse(context: Partial<MailServiceContext>): () => Promise<MailAccess> {
  return loadedOnce(() => load(context)).get;
}

async function load(context: Partial<MailServiceContext>): Promise<MailAccess> {
  await delay(HEAD_START_MS);
  // Loaded in parts, because loading blocks the process.
  await import('../letter/letter-header.ts');
  await import('../imap/imap-client.ts');
  const { createMailService } = await import('./mail-service.ts');
  return createMailService(context);
}
