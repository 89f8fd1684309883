/*
 * Downloads whole letters from Gmail in raw form and hands them to the code that reads stored
 * letters, or to a consumer of raw messages. All three methods go through rawMessage, which
 * resolves the reference, downloads the letter, checks its folder and builds the summary from its
 * header. A letter is held in memory as a list of pieces, and letterStream turns them into a
 * stream.
 */
import { Readable } from 'node:stream';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { AccountMessageRef, MailAccess } from '../mail/access/mail-access.ts';
import { MAX_MESSAGE_BYTES } from '../mail/access/mail-limits.ts';
import { readHeader } from '../mail/letter/letter-header.ts';
import { readArchivedAttachments, readArchivedMessage } from '../mail/letter/stored-letter.ts';
import type { FolderList } from './folder-list.ts';
import type { AskGmail } from './gmail-client.ts';
import { invalidResponse, letterTooLarge, messageGone } from './gmail-errors.ts';
import { inFolder } from './gmail-folders.ts';
import { asGmailMessage, flagsOf, type GmailMessage, messageSummary } from './gmail-message.ts';
import type { BeginOperation, GmailOperation } from './gmail-operation.ts';
import { messageRef } from './gmail-references.ts';
import { modify } from './modify-labels.ts';
import { MAX_RAW_REPLY_BYTES, readRawReply } from './raw-reply.ts';

const rawFields = 'id,threadId,labelIds,internalDate,sizeEstimate,raw';
/**
 * Limits how much of a letter is searched for the end of its header, so a large attachment is not
 * converted to text.
 */
const HEADER_BYTES = 128_000;

type RawLetter = { message: GmailMessage; letter: Buffer[]; size: number };

/**
 * Downloads one letter by its Gmail id. The size of the reply is limited while it is read; the
 * announced size, the id and the decoded length are checked afterwards.
 */
export async function fetchRaw(ask: AskGmail, id: string, silenceMs?: number): Promise<RawLetter> {
  const { reply, letter, size } = await ask(`/messages/${id}`, {
    query: { format: 'raw', fields: rawFields },
    ...(silenceMs && { silenceMs }),
    maxBytes: MAX_RAW_REPLY_BYTES,
    oversized: letterTooLarge,
    read: readRawReply,
  });
  const message = asGmailMessage(reply);
  const { sizeEstimate } = message;
  // The estimate is optional. Without it, only the limits applied during the download count.
  if (typeof sizeEstimate === 'number' && sizeEstimate > MAX_MESSAGE_BYTES) throw letterTooLarge();
  if (message.id !== id || size === 0) throw invalidResponse();
  return { message, letter, size };
}

/**
 * Readable.from works in object mode by default. Turning it off gives consumers an ordinary byte
 * stream.
 */
export const letterStream = ({ letter }: Pick<RawLetter, 'letter'>): Readable =>
  Readable.from(letter, { objectMode: false });

type Dependencies = { begin: BeginOperation; folders: FolderList };

export function createGmailReading({
  begin,
  folders,
}: Dependencies): Pick<MailAccess, 'readMessage' | 'readAttachments' | 'withRawMessages'> {
  async function rawMessage(
    operation: GmailOperation,
    ref: AccountMessageRef,
  ): Promise<RawLetter & { id: string; summary: MessageSummary }> {
    const { id, folder } = await messageRef(folders, operation, ref);
    const raw = await fetchRaw(operation.ask, id);
    // messageRef doesn't ask Gmail whether the letter is still in the folder. The labels in the
    // raw reply answer that without another request.
    if (!inFolder(raw.message.labelIds, folder)) throw messageGone();
    const header = readHeader(rawHeaders(raw.letter));
    const summary = messageSummary(operation, folder, raw.message, ref.uid, header);
    return { ...raw, id, summary };
  }

  return {
    async readMessage(account, ref) {
      const operation = await begin(account);
      const raw = await rawMessage(operation, ref);
      const wasRead = flagsOf(raw.message).read;
      const marksRead = !wasRead && ref.markRead !== false;
      // Awaited before the letter is returned: if Gmail refuses the change, the read fails instead
      // of reporting a letter as read that is still unread there. An omitted markRead counts as
      // true.
      if (marksRead) await modify(operation.ask, raw.id, { remove: ['UNREAD'] });
      return readArchivedMessage({ ...raw.summary, read: wasRead || marksRead }, letterStream(raw));
    },

    async readAttachments(account, ref, indices, signal) {
      const raw = await rawMessage(await begin(account, { signal }), ref);
      return readArchivedAttachments(letterStream(raw), indices, ref.attachmentBundle === true);
    },

    async withRawMessages(account, refs, consume) {
      let operation = await begin(account);
      for (const ref of refs) {
        const raw = await rawMessage(operation, ref).catch(async (error) => {
          // Downloading many letters may take longer than an access token is valid.
          if (errorCode(error) !== 'GMAIL_API_AUTH') throw error;
          // The new operation replaces the old one for the remaining letters too. The download is
          // repeated once, and a second failure ends the whole run.
          operation = await begin(account);
          return rawMessage(operation, ref);
        });
        // Stands outside the catch above, so an error of the consumer never causes a letter to be
        // delivered twice. Waiting here keeps the next download from starting early.
        await consume(letterStream(raw), raw.size, ref);
      }
    },
  };
}

/** The header: everything before the first empty line. */
function rawHeaders(letter: readonly Buffer[]): Buffer {
  let size = 0;
  // Keeps the pieces that begin below the limit. With pieces of 100,000 bytes, the first two are
  // kept, and the cut below shortens them to 128,000.
  const first = letter.filter((piece) => {
    const isWanted = size < HEADER_BYTES;
    size += piece.length;
    return isWanted;
  });
  const start = Buffer.concat(first).subarray(0, HEADER_BYTES);
  // Latin-1 gives one character per byte, so the index found in the text is also the byte offset.
  // Without an empty line, `end` is undefined and the whole start is returned.
  const end = /\r?\n\r?\n/.exec(start.toString('latin1'))?.index;
  return start.subarray(0, end);
}
