import { isUid } from '../../../shared/mail/message.ts';
import { fail, messageUid } from '../../kit/input/mail-input.ts';
import type { ImapClient } from './imap-client.ts';

type WithMailbox = { readonly mailbox: { uidValidity: string } | undefined };

/** The open folder's UIDVALIDITY as decimal text; empty if the server gave none. */
export function mailboxEpoch({ mailbox }: WithMailbox): string {
  return mailbox?.uidValidity ?? '';
}

/** Fails if UIDs may refer to other messages than before. */
export function assertMailboxEpoch(client: WithMailbox, expected: string | undefined): void {
  if (expected && expected !== mailboxEpoch(client)) staleMailbox();
}

/** The error for a folder whose UIDs have changed since it was listed. */
export function staleMailbox(): never {
  return fail('Папка обновилась на сервере. Обновите список писем.', 'STALE_MAILBOX');
}

/** Returns 0 for an empty folder. Fails without an answer, because with 0 every old message would count as new. */
export async function highestUid(client: Pick<ImapClient, 'mailbox' | 'fetchBySequence'>): Promise<number> {
  const { exists = 0, uidNext = 0 } = client.mailbox ?? {};
  if (isUid(uidNext - 1)) return uidNext - 1;
  if (exists === 0) return 0;
  const [last] = await client.fetchBySequence(String(exists), { uid: true });
  return last ? messageUid(last.uid) : fail('Не удалось получить последний UID папки.', 'ARCHIVE_UIDNEXT');
}

/** Whether the folder can contain letters, not only other folders. Servers use any letter case for these flags. */
export function isSelectableFolder({
  flags = new Set(),
}: {
  flags?: ReadonlySet<string> | undefined;
}): boolean {
  return ![...flags].some((flag) => /^\\(noselect|nonexistent)$/i.test(flag));
}

/** Null if the server doesn't return it. The list is shown even without this count. */
export async function countInboxUnread(client: Pick<ImapClient, 'unseenCount'>): Promise<number | null> {
  try {
    return (await client.unseenCount('INBOX')) ?? null;
  } catch {
    return null;
  }
}

/** The valid counts only. */
export function folderCounts(total: unknown, unread: unknown): { total?: number; unread?: number } {
  return { ...(isCount(total) && { total }), ...(isCount(unread) && { unread }) };
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}
