import { isUid } from '../../../shared/mail/message.ts';
import { isRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { fail, messageUid } from '../../kit/mail-input.ts';
import type { ImapClient } from './imap-client.ts';

type WithMailbox = { readonly mailbox: { uidValidity: string } | undefined };

const REJECTED_SIGN_IN = ['EAUTH', 'AUTHENTICATIONFAILED', 'AUTHORIZATIONFAILED'];

/** UIDVALIDITY of the open mailbox as decimal text; empty when the server gave none. */
export function mailboxEpoch({ mailbox }: WithMailbox): string {
  return mailbox?.uidValidity ?? '';
}

/** Stops before a UID is used that now names another message. */
export function assertMailboxEpoch(client: WithMailbox, expected: string | undefined): void {
  if (expected && expected !== mailboxEpoch(client)) staleMailbox();
}

/** The numbers of a folder no longer mean the letters that they meant when it was listed. */
export function staleMailbox(): never {
  return fail('Папка обновилась на сервере. Обновите список писем.', 'STALE_MAILBOX');
}

/** 0 when the open mailbox is empty. Without an answer it fails: taken for 0, every old message would count as new. */
export async function highestUid(client: Pick<ImapClient, 'mailbox' | 'fetchBySequence'>): Promise<number> {
  const { exists = 0, uidNext = 0 } = client.mailbox ?? {};
  if (isUid(uidNext - 1)) return uidNext - 1;
  if (exists === 0) return 0;
  const [last] = await client.fetchBySequence(String(exists), { uid: true });
  return last ? messageUid(last.uid) : fail('Не удалось получить последний UID папки.', 'ARCHIVE_UIDNEXT');
}

/** Whether it can hold letters, and not only other folders. Servers write these marks in any letter case. */
export function isSelectableFolder({
  flags = new Set(),
}: {
  flags?: ReadonlySet<string> | undefined;
}): boolean {
  return ![...flags].some((flag) => /^\\(noselect|nonexistent)$/i.test(flag));
}

/** Null when the server does not tell: a missing counter never hides mail that is there. */
export async function countInboxUnread(client: Pick<ImapClient, 'unseenCount'>): Promise<number | null> {
  try {
    return (await client.unseenCount('INBOX')) ?? null;
  } catch {
    return null;
  }
}

/** Only the counts that are known. */
export function folderCounts(total: unknown, unread: unknown): { total?: number; unread?: number } {
  return { ...(isCount(total) && { total }), ...(isCount(unread) && { unread }) };
}

/** The server refused the user name, the password or the token. */
export function authRejected(error: unknown): boolean {
  const { authenticationFailed, responseCode } = isRecord(error) ? error : {};
  // SMTP answers 454 when it takes no sign-in at the moment, such as after too many.
  const isPassing = Math.floor(Number(responseCode) / 100) === 4;
  return authenticationFailed === true || (!isPassing && REJECTED_SIGN_IN.includes(errorCode(error) ?? ''));
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}
