/*
 * Finds the letters that reached the inbox after a known UID and returns them in pages of limited
 * size. Nothing is remembered here between calls: the caller keeps the returned position and
 * passes it on, and a position below head means that more remains to be examined. The mailbox must
 * be opened before its UIDVALIDITY, highest UID or messages are asked for.
 */
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { InboxNotificationPage, InboxPosition } from '../access/mail-access.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { highestUid, mailboxEpoch } from '../imap/imap-values.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { SUMMARY_ITEMS, serializeMessage } from './message-summary.ts';

const UIDS_PER_LOOK = 8_192;
const MESSAGES_PER_PAGE = 16;
/**
 * The body structure isn't requested, so these summaries report no attachments and have no
 * declared charset to help with unencoded headers.
 */
const NOTICE_ITEMS = { flags: true, size: true, internalDate: true, headers: SUMMARY_ITEMS.headers } as const;

/**
 * The messages that arrived in the inbox after `position`, oldest first. The first call only returns the present position.
 */
export function inboxNotificationPage(
  context: MailServiceContext,
  account: MailAccount,
  position?: InboxPosition,
  options: { includeRead?: boolean; signal?: AbortSignal } = {},
): Promise<InboxNotificationPage> {
  const { includeRead = false, signal } = options;
  const look = async (client: ImapClient, direct: DirectAccount): Promise<InboxNotificationPage> => {
    await client.openMailbox('INBOX');
    const uidValidity = mailboxEpoch(client);
    const head = { uid: await highestUid(client), uidValidity };
    // UIDs can be compared only under the same UIDVALIDITY. After a change, counting starts anew
    // at the present head.
    if (!position || position.uidValidity !== uidValidity) return { position: head, head, messages: [] };
    // A server restored from a backup continues with lower UIDs.
    if (head.uid <= position.uid) return { position: head, head, messages: [] };

    // Limits the range of one search. From position 100 with head 10,000, the UIDs 101 to 8,292
    // are searched, and the position advances even if nothing is found.
    const upper = Math.min(head.uid, position.uid + UIDS_PER_LOOK);
    const found = await searchNewMail(client, `${position.uid + 1}:${upper}`, includeRead);
    // The page must hold the lowest UIDs, which relies on search returning them in ascending
    // order.
    const uids = found.slice(0, MESSAGES_PER_PAGE);
    const rows = uids.length > 0 ? await client.fetch(uids, NOTICE_ITEMS) : [];
    // The server may answer in another order, and a letter may have been read since the search, so
    // both are settled again here.
    const messages = rows
      .toSorted((a, b) => a.uid - b.uid)
      .map((row) => ({
        ...serializeMessage(direct, 'INBOX', row, uidValidity),
        ...(row.internalDate && { arrivalAt: new Date(row.internalDate).getTime() }),
      }))
      .filter(({ read }) => includeRead || !read);
    // If 20 are found, the position stops at the 16th, so the other four come next. With 16 or
    // fewer, the whole range is done and the position becomes upper.
    const examined = found.length > MESSAGES_PER_PAGE ? uids.at(-1) : undefined;
    return { position: { uid: examined ?? upper, uidValidity }, head, messages };
  };
  return withClient(context, account, look, { signal, onlyReads: true });
}

async function searchNewMail(client: ImapClient, uid: string, includeRead: boolean): Promise<number[]> {
  try {
    return await client.search({ uid, ...(!includeRead && { seen: false }) });
  } catch (error) {
    // Only a refusal of the request itself gets this message. Other errors, such as a lost
    // connection, pass unchanged.
    if (refusalOf(error) !== 'request') throw error;
    throw new UserError('Не удалось проверить новые письма.', { code: 'SEARCH_FAILED', cause: error });
  }
}
