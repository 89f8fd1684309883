import { setTimeout as delay } from 'node:timers/promises';
import { loadedOnce } from '../kit/loaded-once.ts';
import type { MailProvider } from './mail-provider.ts';
import type { MailServiceContext } from './mail-service-context.ts';

/** The page asks for its stored and its present mail in one go. The stored mail is answered in this time. */
const HEAD_START_MS = 300;

/**
 * Loads what speaks IMAP and SMTP, more than half of the whole process, only once a server is asked. The window is
 * open by then.
 */
export function createMailServiceOnUse(context: Partial<MailServiceContext>): () => Promise<MailProvider> {
  return loadedOnce(() => load(context)).get;
}

async function load(context: Partial<MailServiceContext>): Promise<MailProvider> {
  await delay(HEAD_START_MS);
  // Piece by piece: while one is loaded, nothing else is answered.
  await import('./letter/letter-header.ts');
  await import('./imap/imap-client.ts');
  const { createMailService } = await import('./mail-service.ts');
  return createMailService(context);
}
