/*
 * Opens single letters over IMAP for display or for their attachments, collects conversations and
 * streams raw letters of one folder. Reading a letter and reading attachments share `withMessage`,
 * which checks the reference, opens the folder, fetches the summary with the first piece and
 * passes an `OpenMessage` to an operation. The source in it is a lazy stream that fetches further
 * pieces over the same connection while the operation reads, so the operation has to finish with
 * it before its promise resolves. Conversations go through `collectThread`, raw letters through
 * `withArchiveMailbox`.
 */
import { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import type { EncodedAttachment, MessageRef, ThreadListing } from '../../../shared/mail/message.ts';
import { fail, folderName, messageUid } from '../../kit/input/mail-input.ts';
import type { AccountMessageRef } from '../access/mail-access.ts';
import { MAX_MESSAGE_BYTES } from '../access/mail-limits.ts';
import { openReferredFolder, referredFolder } from '../change/mail-folder-roles.ts';
import type { FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch, mailboxEpoch, staleMailbox } from '../imap/imap-values.ts';
import {
  readArchivedAttachments,
  readArchivedMessage,
  validateAttachmentIndices,
} from '../letter/stored-letter.ts';
import { SUMMARY_ITEMS, serializeMessage } from '../list/message-summary.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { withArchiveMailbox } from './mail-archive-window.ts';
import { collectThread } from './mail-threads.ts';

/**
 * Most letters fit into one piece. Larger ones are read in several, so that they don't fill the memory or block the process.
 */
const PIECE_BYTES = 512 * 1024;

/**
 * Belongs to one run of the operation in `withMessage`. The source reads through `client`, so
 * neither should be kept after the operation has ended.
 */
type OpenMessage = {
  client: ImapClient;
  account: DirectAccount;
  folder: string;
  uid: number;
  row: FetchedMessage;
  source: Readable;
};

export function readMessage(
  context: MailServiceContext,
  account: MailAccount,
  ref: AccountMessageRef & { markRead?: boolean },
): Promise<FormattedMessage> {
  return withMessage(context, account, ref, async ({ client, account, folder, uid, row, source }) => {
    const summary = serializeMessage(account, folder, row, mailboxEpoch(client));
    const message = await readArchivedMessage(summary, source);
    // Only an explicit `false` leaves the letter unread; a missing `markRead` marks it. The flag
    // is set after the source has been read, so a letter that fails to load isn't marked.
    if (ref.markRead === false) return message;
    // If marking the letter as read fails, it is still shown.
    const isMarked = client.addFlags([uid], ['\\Seen']).then(
      () => true,
      () => summary.read,
    );
    // If the flag couldn't be set, `read` falls back to the state that was fetched with the
    // summary.
    return { ...message, read: await isMarked };
  });
}

export async function readAttachments(
  context: MailServiceContext,
  account: MailAccount,
  ref: AccountMessageRef & { attachmentBundle?: boolean },
  indices: number[],
  signal?: AbortSignal,
): Promise<EncodedAttachment[]> {
  const isBundle = ref.attachmentBundle === true;
  // The indices are checked before `withMessage` connects to the server.
  validateAttachmentIndices(indices, isBundle);
  return withMessage(
    context,
    account,
    ref,
    ({ source }) => readArchivedAttachments(source, indices, isBundle),
    signal,
  );
}

export async function listThread(
  context: MailServiceContext,
  account: MailAccount,
  ref: AccountMessageRef,
): Promise<ThreadListing> {
  const uid = messageUid(ref.uid);
  // Called for its check alone; the result isn't used, because `referredFolder` works from the
  // whole reference.
  folderName(ref.folder);
  const collect = async (client: ImapClient, account: DirectAccount) =>
    collectThread(client, {
      sourceFolder: await referredFolder(client, ref),
      uid,
      // `collectThread` opens the source folder more than once, so the epoch check is passed as a
      // callback and repeated there.
      validateSource: (client) => assertMailboxEpoch(client, ref.uidValidity),
      serialize: (folder, row, epoch) => serializeMessage(account, folder, row, epoch),
    });
  return withClient(context, account, collect, { onlyReads: true });
}

/** Streams the raw letters of a folder. Each is requested only after the previous one was consumed. */
export async function withRawMessages(
  context: MailServiceContext,
  account: MailAccount,
  refs: MessageRef[],
  consume: (source: Readable, size: number, ref: MessageRef) => Promise<void>,
): Promise<void> {
  // The refs must share one folder and one epoch, because only the first is looked at for both. An
  // empty list ends here without a connection.
  const [first] = refs;
  if (!first) return;
  await withArchiveMailbox(context, account, first.folder, async ({ uidValidity, download }) => {
    // A uid identifies a letter only together with the folder's uidValidity. If that has changed,
    // the same uids may belong to other letters.
    if (first.uidValidity !== uidValidity) staleMailbox();
    for (const ref of refs) await download(ref.uid, (source, size) => consume(source, size, ref));
  });
}

/**
 * Runs an operation on one letter while its folder is open. The uid and the folder name are
 * checked before connecting; a letter that is missing or too large fails before the operation
 * starts.
 */
async function withMessage<Result>(
  context: MailServiceContext,
  account: MailAccount,
  ref: AccountMessageRef,
  operation: (message: OpenMessage) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const uid = messageUid(ref.uid);
  folderName(ref.folder);
  return withClient(
    context,
    account,
    async (client, account) => {
      const folder = await openReferredFolder(client, ref);
      // One request brings the summary and the first 512 KB. A letter of 300 KB is complete with
      // it, and `readSource` sends no further request.
      const [row] = await client.fetch([uid], { ...SUMMARY_ITEMS, source: pieceAt(0) });
      if (!row) return fail('Письмо больше не существует в этой папке', 'NOT_FOUND');
      // A missing size counts as 0 and passes here. `readSource` checks again with the bytes that
      // really arrive.
      assertMessageSize(row.size ?? 0);
      // `Readable.from` would otherwise create an object stream; the parsers get a stream of
      // bytes. No further piece is requested until something reads from it.
      const source = Readable.from(readSource(client, row), { objectMode: false });
      const result = await operation({ client, account, folder, uid, row, source });
      // A cancellation during the operation wins over a result that is already finished.
      signal?.throwIfAborted();
      return result;
    },
    { signal, onlyReads: true },
  );
}

/**
 * A letter of exactly the limit still passes.
 */
function assertMessageSize(size: number): void {
  if (size > MAX_MESSAGE_BYTES) fail('Письмо превышает лимит 30 МБ', 'TOO_LARGE');
}

const pieceAt = (start: number) => ({ start, maxLength: PIECE_BYTES });

/** The first piece has been fetched with the summary, unless the server had a problem with it. */
async function* readSource(client: ImapClient, summary: FetchedMessage): AsyncGenerator<Buffer> {
  const { uid, size: expectedSize = 0, source } = summary;
  // A piece shorter than `PIECE_BYTES` is the last. A letter of 1,200,000 bytes arrives as
  // 524,288, 524,288 and 151,424 bytes. One of exactly 1,048,576 needs a third request, whose
  // empty answer ends the loop.
  for (let start = 0, isWhole = false; !isWhole; start += PIECE_BYTES) {
    const isHere = start === 0 && source !== undefined;
    const [row] = isHere ? [summary] : await client.fetch([uid], { uid: true, source: pieceAt(start) });
    // After the last byte, servers return an empty piece or none. The same happens if the letter was deleted meanwhile.
    const piece = row?.source || Buffer.alloc(0);
    // An empty piece is a normal end only when `start` has reached the announced size. At the very
    // start or before that size, the letter has been lost. Without an announced size, only the
    // empty first piece counts as a loss.
    const isGone = piece.length === 0 && (start === 0 || start < expectedSize);
    if (!row || isGone) return fail('Не удалось загрузить письмо', 'NOT_FOUND');
    // Checked before the piece is passed on, so the reader doesn't get more than the limit even if
    // the server announced a smaller size.
    assertMessageSize(start + piece.length);
    isWhole = piece.length < PIECE_BYTES;
    yield piece;
  }
}
