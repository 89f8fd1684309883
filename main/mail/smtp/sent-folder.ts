import { setTimeout as pause } from 'node:timers/promises';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { refusalOf, SERVER_LIMIT } from '../../kit/mail-refusal.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { OutgoingMessage, SentCopy } from '../access/mail-access.ts';
import { OWN_COPY_MS } from '../access/mail-limits.ts';
import { resolveFolder } from '../change/mail-folder-roles.ts';
import { createFolder } from '../change/mail-folders.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { ownCopyOf } from './own-copy.ts';
import { UnconfirmedDelivery } from './smtp-send-error.ts';

/** The time limit for checking the Sent folder before sending while the user waits. */
const LOOK_MS = 3_000;
/** The time limit for checking the Sent folder for a scheduled letter, when no user waits. */
const LONG_LOOK_MS = 60_000;

/** The pause between two looks for the provider's own copy. */
const LOOK_AGAIN_MS = 2_000;

/**
 * Only the newest letters are searched. Without an index, a server reads each letter: 50,000 take up to 7 s, this
 * number less than 0.3 s.
 */
const NEWEST = 2_000;

/** Outlook's own copy has a new Message-ID. This field contains the original one. */
const FORMER_ID = 'X-Microsoft-Original-Message-ID';
/** The number of letters whose field is read one by one, because the server may not be able to search it. */
const NEWEST_RENAMED = 200;
const MAX_ID = 1_000;

/**
 * Fails if the letter is already in Sent: another device may have sent it, or this one before its profile was
 * restored from a backup.
 */
export async function requireUnsent(
  context: MailServiceContext,
  account: DirectAccount,
  messageId: string,
  { isUnattended }: OutgoingMessage,
  stopped?: AbortSignal,
): Promise<void> {
  const limit = isUnattended ? LONG_LOOK_MS : LOOK_MS;
  const isSent = await isInSent(context, account, messageId, limit, stopped).catch((cause: unknown) => {
    // If the server has no such folder or refuses the search, a retry won't help. A limit on reading lasts for hours, while
    // the letter can be sent.
    const isAnswered =
      cause instanceof UserError || refusalOf(cause) === 'request' || errorCode(cause) === SERVER_LIMIT;
    if (!isUnattended || isAnswered) return false;
    throw new UnreachedServer('Не удалось проверить папку «Отправленные».', { cause });
  });
  if (isSent) throw new UnconfirmedDelivery('Письмо уже есть в папке «Отправленные».');
}

/**
 * Waits until the provider has stored its own copy of a letter whose answer was lost. Returns false if none has come in
 * time. Until then, a look into the Sent folder would tempt the user to send the letter again.
 */
export async function hasOwnCopy(
  context: MailServiceContext,
  account: DirectAccount,
  messageId: string,
  stopped?: AbortSignal,
): Promise<boolean> {
  const end = performance.now() + OWN_COPY_MS;
  while (performance.now() < end && !stopped?.aborted) {
    await pause(LOOK_AGAIN_MS);
    if (await isInSent(context, account, messageId, LOOK_MS, stopped).catch(() => false)) return true;
  }
  return false;
}

function isInSent(
  context: MailServiceContext,
  account: DirectAccount,
  messageId: string,
  limit: number,
  stopped: AbortSignal | undefined,
): Promise<boolean> {
  const deadline = AbortSignal.timeout(limit);
  const signal = stopped ? AbortSignal.any([deadline, stopped]) : deadline;
  const look = async (client: ImapClient) =>
    isAmongNewest(client, account, await resolveFolder(client, 'Sent'), messageId);
  return withClient(context, account, look, { signal, onlyReads: true });
}

/** Stores the letter in the Sent folder, unless the server or an earlier attempt has done so. */
export async function fileSentCopy(
  context: MailServiceContext,
  account: MailAccount,
  { messageId, source }: SentCopy,
): Promise<void> {
  await withClient(context, account, async (client) => {
    const folder = await sentFolder(client);
    const isFiled = await isAmongNewest(client, account, folder, messageId).catch((error: unknown) => {
      // A duplicate copy is better than none.
      if (refusalOf(error) === 'request') return false;
      throw error;
    });
    if (!isFiled) await client.append(folder, source, ['\\Seen']);
  });
}

async function isAmongNewest(
  client: ImapClient,
  account: MailAccount,
  folder: string,
  messageId: string,
): Promise<boolean> {
  // Not read-only: some servers then refuse to store a letter on the same connection.
  const { exists } = await client.openMailbox(folder);
  if (exists === 0) return false;
  const newest = (count: number) => `${Math.max(1, exists - count + 1)}:*`;
  const search = { seq: newest(NEWEST), header: { 'message-id': messageId } };
  if ((await client.search(search)).length > 0) return true;
  if (ownCopyOf(account) !== 'soon') return false;
  const fields = { fields: [FORMER_ID], maxLength: MAX_ID };
  const renamed = await client.fetchBySequence(newest(NEWEST_RENAMED), { uid: true, headers: fields });
  return renamed.some(({ headers }) => headers?.includes(messageId));
}

/** Some new mailboxes have only an inbox. */
async function sentFolder(client: ImapClient): Promise<string> {
  try {
    return await resolveFolder(client, 'Sent');
  } catch (error) {
    if (errorCode(error) !== 'FOLDER_MISSING') throw error;
    return (await createFolder(client, { name: 'Sent' })).path;
  }
}
