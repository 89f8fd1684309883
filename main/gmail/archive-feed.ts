/*
 * Lets the archive's downloader read a Gmail mailbox: a catalog of folders, pages of their
 * messages, changes since a history id, the present folders of given messages and their raw
 * sources. The methods that reach Gmail begin an operation, whose `ask` sends the requests and
 * whose `numbers` turns Gmail ids into the uids that the rest of the program uses. Requests are
 * checked as far as possible before that. Labels are compared again after a message is read, since
 * it may have moved after it was listed.
 */
import { errorCode } from '../../shared/user-error.ts';
import type { GmailArchiveSource } from '../archive/gmail/archive-source.ts';
import { parallelMap } from '../kit/waiting/parallel-map.ts';
import { MAX_MESSAGE_BYTES } from '../mail/access/mail-limits.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse, letterTooLarge, messageGone } from './gmail-errors.ts';
import { archiveFolder, folderQuery, folderSummary, inArchiveFolder } from './gmail-folders.ts';
import {
  archivePageToken,
  currentHistory,
  historyPage,
  nextArchivePage,
  pageExpired,
} from './gmail-history.ts';
import { listedIds } from './gmail-listing.ts';
import { getMetadata, METADATA_AT_ONCE, messageSummary } from './gmail-message.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { fetchRaw, letterStream } from './gmail-reading.ts';
import { messageRef } from './gmail-references.ts';
import { isGmailId, isHistoryId } from './gmail-values.ts';

const PAGE_SIZE = 32;
/**
 * Limits the size of a listed page as well as the number of ids in one inspection.
 */
const MAX_PAGE_SIZE = 100;
/**
 * 4,194,304 bytes. A letter of exactly this size already counts as large.
 */
const largeArchiveMessageBytes = 4 * 1024 * 1024;
/** Gmail may be silent for long before it starts sending a large letter. */
const LARGE_SILENCE_MS = 120_000;

type Dependencies = { begin: BeginOperation; folders: FolderList };

export function createArchiveFeed({ begin, folders }: Dependencies): GmailArchiveSource {
  return {
    async archiveCatalog(account, signal) {
      const operation = await begin(account, { signal });
      // Must come before the folders are read. The other way round, a change between the two
      // requests would be in neither the list nor the later history.
      const historyId = await currentHistory(operation.ask);
      // A cached list could lack a label that was made a few seconds ago.
      const list = await folders.readAnew(operation);
      const paths = new Set(list.map(({ path }) => path));
      const labels = list.map((folder) => ({ ...folderSummary(folder, paths), labelId: folder.label ?? '' }));
      return { historyId, epoch: operation.numbers.epoch, labels };
    },

    async archivePage(account, request, signal) {
      const folder = archiveFolder(request.folder);
      const pageToken = archivePageToken(request.pageToken);
      // A limit that is missing or not whole, such as 2.5, becomes 32. Whole ones are brought into
      // the range: 0 becomes 1 and 500 becomes 100.
      const limit = Number.isInteger(request.limit) ? Number(request.limit) : PAGE_SIZE;
      const maxResults = Math.min(MAX_PAGE_SIZE, Math.max(1, limit));
      const operation = await begin(account, { signal });
      const { ask, numbers } = operation;
      const query = { maxResults, pageToken, fields: 'messages(id),nextPageToken', ...folderQuery(folder) };
      const reply = await ask('/messages', { query }).catch((error) => {
        // Gmail's refusal means a lost position only if a token was sent. On a first page the same
        // error is passed on unchanged.
        throw pageToken && errorCode(error) === 'GMAIL_API_INVALID' ? pageExpired() : error;
      });
      const ids = [...new Set(listedIds(reply.messages, maxResults))];
      const read = await parallelMap(ids, METADATA_AT_ONCE, (id) => getMetadata(ask, id));
      // Drops messages that could not be read any more or have left the folder since the listing.
      const members = read.filter((message) => message && inArchiveFolder(message.labelIds, folder));
      // Gmail lists the newest first, and newer messages get higher numbers.
      const uids = numbers.assign(members.flatMap((message) => message?.id ?? []).reverse());
      // The page may therefore have fewer messages than asked for, or none, and still have a next
      // token. A caller has to go by the token.
      return {
        messages: members.flatMap((message) =>
          message ? messageSummary(operation, folder, message, uids.get(message.id)) : [],
        ),
        nextPageToken: nextArchivePage(reply, pageToken),
      };
    },

    async archiveChanges(account, { startHistoryId, pageToken }, signal) {
      const { ask } = await begin(account, { signal });
      // `arrivals` is not part of what the archive is promised, so it is taken out here.
      const { arrivals: _, ...changes } = await historyPage(ask, startHistoryId, pageToken);
      return changes;
    },

    async archiveInspect(account, { ids, labels }, signal) {
      // Repeated ids count too: 101 copies of one id are refused.
      if (ids.length > MAX_PAGE_SIZE || !ids.every(isGmailId)) throw invalidResponse();
      // Done before the return for an empty request, so a damaged folder fails even without ids.
      const requested = labels.map(archiveFolder);
      const distinct = [...new Set(ids)];
      if (distinct.length === 0) return [];
      const operation = await begin(account, { signal });
      const { ask, numbers } = operation;
      // The results are matched to the ids by their index below, so both lists must keep the same
      // order and length.
      const read = await parallelMap(distinct, METADATA_AT_ONCE, (id) => getMetadata(ask, id));
      const found = read.map((message) => ({
        message,
        places: requested.filter((folder) => message && inArchiveFolder(message.labelIds, folder)),
      }));
      // A message that is in none of the folders gets no new number, but keeps an existing one.
      const uids = numbers.assign(distinct.filter((_, index) => found[index]?.places.length));
      return distinct.map((id, index) => {
        const { message, places } = found[index] ?? { message: null, places: [] };
        // A message that was listed once and is now gone returns its old number with no messages,
        // which tells the caller which entry has lost its folders.
        const uid = uids.get(id) ?? numbers.uidFor(id);
        return {
          id,
          ...(uid !== undefined && { uid }),
          messages: message ? places.map((folder) => messageSummary(operation, folder, message, uid)) : [],
        };
      });
    },

    async archiveRaw(account, message, signal) {
      const { accountId, uidValidity, size } = message;
      // Refuses a summary of another account, or one whose `uidValidity` doesn't have the form of
      // a history id, before Gmail is asked.
      if (accountId !== account.id || !isHistoryId(uidValidity)) throw invalidResponse();
      if (size > MAX_MESSAGE_BYTES) throw letterTooLarge();
      const operation = await begin(account, { signal });
      const { id, folder } = await messageRef(folders, operation, message);
      // A size of 0 or one that isn't a whole number says nothing about the letter, so it gets the
      // long silence as well.
      const isSmall = Number.isInteger(size) && size > 0 && size < largeArchiveMessageBytes;
      const raw = await fetchRaw(operation.ask, id, isSmall ? undefined : LARGE_SILENCE_MS);
      // The letter may have been moved after its summary was made. For this folder it is then
      // gone, even though its source has arrived.
      if (!inArchiveFolder(raw.message.labelIds, folder)) throw messageGone();
      return { stream: letterStream(raw), size: raw.size };
    },
  };
}
