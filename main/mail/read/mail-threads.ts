/*
 * Finds a conversation by following message ids from folder to folder. `collectThread` loads the
 * starting letter and then works in rounds: `ThreadSearch` hands out a few queued ids, the folders
 * are searched for them, and the ids in matching letters join the queue for the next round. The
 * rounds end when the queue is empty, enough letters are found or the round limit is reached. The
 * parallel searches of a round share one `ThreadSearch`, and `begin` has to fill its queue before
 * the first round.
 */
import type { MessageSummary, ThreadListing } from '../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../shared/mail/thread-links.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { FetchedMessage, ImapClient, ImapFolder, ImapSearch } from '../imap/imap-client.ts';
import { mailboxEpoch } from '../imap/imap-values.ts';
import { SUMMARY_ITEMS } from '../list/message-summary.ts';
import { threadFolders } from './thread-folders.ts';

/** The header fields that connect the messages of a conversation. */
const THREAD_HEADER_FIELDS = ['message-id', 'references', 'in-reply-to'];
const MAX_FOLDERS = 24;
const MAX_CANDIDATES_PER_FOLDER = 100;
const MAX_THREAD_MESSAGES = 80;
const IDS_PER_SEARCH = 5;
/**
 * Four rounds of five ids cover at most 20 ids. With 24 folders these are up to 96 folder
 * searches, not counting repeated ones.
 */
const MAX_SEARCH_ROUNDS = 4;

type ThreadSource = {
  sourceFolder: string;
  uid: number;
  /** Called while the source folder is open. Throws if it is no longer the expected folder. */
  validateSource(client: ImapClient): void;
  serialize(folder: string, row: FetchedMessage, epoch: string): MessageSummary;
};

/** Collects the conversation of a message from the mailbox's folders, oldest message first. */
export async function collectThread(client: ImapClient, source: ThreadSource): Promise<ThreadListing> {
  const { sourceFolder, uid, validateSource, serialize } = source;
  await client.openMailbox(sourceFolder, { readOnly: true });
  validateSource(client);
  const [anchor] = await client.fetch([uid], SUMMARY_ITEMS);
  if (!anchor) throw new UserError('Письмо больше не существует в этой папке.');
  const summary = serialize(sourceFolder, anchor, mailboxEpoch(client));
  // A letter without links gives nothing to search for, so it is a complete conversation by itself
  // and the folders aren't even listed.
  if (summaryThreadLinks(summary).links.length === 0) return { messages: [summary], partial: false };

  // If the folders can't be listed, the search continues in the letter's own folder and the result
  // is marked as partial.
  const folders = await client.listFolders().catch(() => undefined);
  const paths = folders ? threadFolders(folders, sourceFolder) : [sourceFolder];
  const searchedPaths = paths.slice(0, MAX_FOLDERS);
  const search = new ThreadSearch(source, folders ?? []);
  search.isPartial = !folders || paths.length > MAX_FOLDERS;
  search.begin(summary);
  for (let round = 0; round < MAX_SEARCH_ROUNDS; round += 1) {
    const wanted = search.nextIds();
    if (wanted.length === 0) break;
    const searched = new Set<string>();
    // Searches one folder in a view of its own, so that the folders of a round can be searched
    // side by side. An error is swallowed here; a folder whose view is no longer open gets a
    // second attempt below.
    const searchAlong = async (folder: string) => {
      const view = client.view();
      await search.searchFolder(view, folder, wanted).catch(() => {});
      if (view.isOpen) searched.add(folder);
    };
    await Promise.all(searchedPaths.map(searchAlong));
    // The remaining folders are searched one after another on the main client, which can have only
    // one of them open at a time. A failure here marks the listing as partial and doesn't stop the
    // other folders.
    for (const folder of searchedPaths) {
      if (searched.has(folder)) continue;
      await search.searchFolder(client, folder, wanted).catch(() => {
        search.isPartial = true;
      });
    }
  }
  return search.result();
}

/** The messages found so far and the ids that still have to be searched for. */
class ThreadSearch {
  /** Set if messages of the conversation may be missing. */
  isPartial = false;
  readonly #source: ThreadSource;
  readonly #roles: Map<string, string | undefined>;
  /**
   * Keyed by message id, so a copy of a letter in a second folder isn't listed twice. A letter
   * without an id gets a key of folder and uid.
   */
  readonly #found = new Map<string, MessageSummary>();
  /**
   * The uids already accepted in each folder, which later rounds don't fetch again. Rejected rows
   * aren't noted, so a later round with other ids can still accept them.
   */
  readonly #processed = new Map<string, Set<number>>();
  /**
   * Ids stay here after they have left the queue. Without this, letters that refer to each other
   * would put the same ids back again and again.
   */
  readonly #scheduled = new Set<string>();
  #frontier: string[] = [];

  constructor(source: ThreadSource, folders: readonly ImapFolder[]) {
    this.#source = source;
    this.#roles = new Map(folders.map(({ path, specialUse }) => [path, specialUse]));
  }

  get #isFull(): boolean {
    return this.#found.size >= MAX_THREAD_MESSAGES;
  }

  begin(anchor: MessageSummary): void {
    // The first reference is the root of the conversation, which finds the most messages.
    this.#follow([anchor.references?.[0], ...summaryThreadLinks(anchor).links]);
    this.#add(this.#source.sourceFolder, anchor);
  }

  nextIds(): string[] {
    // Removes the ids it returns: 12 queued ids leave as 5, 5 and 2. An empty answer ends the
    // rounds in `collectThread`.
    return this.#isFull ? [] : this.#frontier.splice(0, IDS_PER_SEARCH);
  }

  async searchFolder(client: ImapClient, folder: string, wanted: readonly string[]): Promise<void> {
    if (this.#isFull) return;
    const { sourceFolder, validateSource, serialize } = this.#source;
    // The epoch checks below rely on the searched folder being open after this call.
    const found = await client.searchIn(folder, anyHeader(wanted));
    if (folder === sourceFolder) validateSource(client);
    const epoch = mailboxEpoch(client);
    const known = this.#processed.get(folder);
    const hits = found.filter((uid) => !known?.has(uid));
    if (hits.length === 0) return;
    if (hits.length > MAX_CANDIDATES_PER_FOLDER) this.isPartial = true;
    // Uids grow as letters are added to a folder, so the highest are the newest. Of 130 hits, the
    // 30 oldest are left out and the listing is partial.
    const newest = hits.sort((a, b) => b - a).slice(0, MAX_CANDIDATES_PER_FOLDER);
    for (const row of await client.fetch(newest, SUMMARY_ITEMS)) {
      const message = serialize(folder, row, epoch);
      const { links } = summaryThreadLinks(message);
      // The server also finds an id as a part of a longer one, so the results are checked.
      if (this.#isFull || !wanted.some((id) => links.includes(id))) continue;
      this.#add(folder, message);
      // Only accepted letters add ids, so a chance hit doesn't pull in a foreign conversation.
      this.#follow(links);
    }
  }

  result(): ThreadListing {
    // A date that can't be parsed counts as 0, the start of 1970. `NaN` would make the order of
    // the sort unpredictable.
    const instant = ({ date }: MessageSummary) => Date.parse(date) || 0;
    return {
      messages: [...this.#found.values()].sort((a, b) => instant(a) - instant(b)),
      partial: this.isPartial || this.#isFull || this.#frontier.length > 0,
    };
  }

  #add(folder: string, message: MessageSummary): void {
    const { uid } = message;
    this.#processed.set(folder, (this.#processed.get(folder) ?? new Set()).add(uid));
    const key = summaryThreadLinks(message).id ?? `${folder}\0${uid}`;
    const folderRole = this.#roles.get(folder);
    // The first copy found is kept. `begin` adds the starting letter before any search, so that
    // one keeps its own folder and uid.
    if (!this.#found.has(key)) this.#found.set(key, { ...message, ...(folderRole && { folderRole }) });
  }

  #follow(ids: Iterable<string | undefined>): void {
    for (const id of ids) {
      if (id === undefined || this.#scheduled.has(id)) continue;
      this.#scheduled.add(id);
      this.#frontier.push(id);
    }
  }
}

function anyHeader(ids: readonly string[]): ImapSearch {
  // One match in any field is enough. Five ids with three fields each become 15 alternatives in a
  // single search.
  return { or: ids.flatMap((id) => THREAD_HEADER_FIELDS.map((field) => ({ header: { [field]: id } }))) };
}
