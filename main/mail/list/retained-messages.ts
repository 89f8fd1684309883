/*
 * Reports whether messages that were listed earlier are still there and whether they are read or
 * starred. retainedUids selects the UIDs worth asking about, one request fetches their flags, and
 * a UID without a row is reported as missing. Since absence counts as deletion, any doubt about
 * the mailbox or the rows makes the whole result undefined.
 */
import {
  isUid,
  isUidValidity,
  type MessageRef,
  type MessageSummary,
  type ObservedMessage,
} from '../../../shared/mail/message.ts';
import { MAX_LIST_VERIFY_UIDS } from '../access/mail-limits.ts';
import type { FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { mailboxEpoch } from '../imap/imap-values.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import type { ListedLetters } from './listed-letters.ts';

/**
 * A reference without an account is taken to belong to the account being listed.
 */
type Reference = Partial<Pick<MessageRef, 'accountId'>> & Omit<MessageRef, 'accountId'>;

/**
 * Checks messages from earlier pages. Returns nothing if the server's answer is incomplete, because a failed request
 * must never make a message look deleted.
 */
export async function observeRetainedMessages(
  client: ImapClient,
  account: DirectAccount,
  uidValidity: string,
  page: readonly MessageSummary[],
  references: readonly Reference[],
  listedLetters: ListedLetters,
): Promise<ObservedMessage[] | undefined> {
  const folder = client.mailbox?.path;
  if (!folder || !isUidValidity(uidValidity) || mailboxEpoch(client) !== uidValidity) return undefined;
  const { id: accountId } = account;
  const uids = retainedUids(accountId, folder, uidValidity, page, references);
  if (uids.length === 0) return undefined;
  const rows = await listedLetters.fetchMarks(client, account, uids).catch(() => undefined);
  // Checked again after the wait, because the mailbox may have changed meanwhile and the same UIDs
  // could then mean other messages.
  if (!rows || mailboxEpoch(client) !== uidValidity) return undefined;
  const found = new Map(rows.map((row) => [row.uid, row]));
  if (rows.some((row) => !isSound(row, uids))) return undefined;
  // Each requested UID gets one entry, in the order requested. If 4 and 7 were asked for and only
  // 4 came back, 7 is missing.
  return uids.map((uid) => {
    const flags = found.get(uid)?.flags;
    const state = flags
      ? { read: flags.has('\\Seen'), starred: flags.has('\\Flagged') }
      : ({ missing: true } as const);
    return { accountId, folder, uidValidity, uid, ...state };
  });
}

function retainedUids(
  accountId: string,
  folder: string,
  uidValidity: string,
  page: readonly MessageSummary[],
  references: readonly Reference[],
): number[] {
  const shown = new Set(page.map(({ uid }) => uid));
  const uids = new Set<number>();
  for (const ref of references) {
    // The limit counts distinct accepted UIDs, not references. Those beyond it are left out of the
    // result, not reported as missing.
    if (uids.size === MAX_LIST_VERIFY_UIDS) break;
    const isHere = ref.folder === folder && ref.uidValidity === uidValidity;
    const isOurs = ref.accountId === undefined || ref.accountId === accountId;
    // Messages on the current page are skipped, as their summaries already carry their state.
    if (isHere && isOurs && isUid(ref.uid) && !shown.has(ref.uid)) uids.add(ref.uid);
  }
  return [...uids];
}

function isSound({ uid, flags }: FetchedMessage, asked: readonly number[]): boolean {
  // A row without flags would otherwise look like a deleted message.
  return flags instanceof Set && asked.includes(uid);
}
