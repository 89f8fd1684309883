import { isRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { fail } from '../../kit/mail-input.ts';
import type { ImapClient } from './imap-client.ts';

type WithMailbox = { readonly mailbox: { uidValidity: string } | undefined };

const REJECTED_SIGN_IN = ['EAUTH', 'AUTHENTICATIONFAILED', 'AUTHORIZATIONFAILED'];

/** UIDVALIDITY of the open mailbox as decimal text; empty when the server gave none. */
export function mailboxEpoch({ mailbox }: WithMailbox): string {
  return mailbox?.uidValidity ?? '';
}

/** Stops before a UID is used that now names another message. */
export function assertMailboxEpoch(client: WithMailbox, expected: string | undefined): void {
  if (expected && expected !== mailboxEpoch(client)) {
    fail('Папка обновилась на сервере. Обновите список писем.', 'STALE_MAILBOX');
  }
}

export function isSelectableFolder({ flags }: { flags?: ReadonlySet<string> | undefined }): boolean {
  return !flags?.has('\\Noselect') && !flags?.has('\\NonExistent');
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
  const flagged = isRecord(error) && error.authenticationFailed === true;
  return flagged || REJECTED_SIGN_IN.includes(errorCode(error) ?? '');
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}
