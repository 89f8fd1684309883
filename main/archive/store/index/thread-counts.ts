import type { MessageSummary } from '../../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../../shared/mail/thread-links.ts';
import { accountKey, epochKeys, messageKeys, threadToken } from '../archive-keys.ts';
import type { ThreadCount, ThreadScope } from '../mail-archive.ts';
import type { IndexDatabase } from './index-database.ts';
import { type MessageRow, openMessage } from './message-record.ts';
import { MAX_INDEXED_THREAD_LINKS } from './thread-links.ts';

// These limits keep one call fast, however large the archive and its conversations are.
const MAX_THREAD_ROWS_PER_LINK = 120;
const MAX_THREAD_PAGE_LINKS = 600;
const MAX_THREAD_PAGE_ROWS = 1_500;
const MAX_THREAD_PAGE_ANCHORS = 200;
const MAX_THREAD_PAGE_VISITS = 24_000;

/** The fields of a listed message that the count needs. */
type ThreadAnchor = Pick<MessageSummary, 'accountId' | 'folder' | 'uid'> &
  Partial<Pick<MessageSummary, 'uidValidity' | 'messageId' | 'inReplyTo' | 'references'>>;
type ThreadCounts = {
  /** In the order of the anchors; undefined where there is no answer. */
  counts: (ThreadCount | undefined)[];
  /** True while some messages of the archive are not linked yet. */
  isPending: boolean;
};
type LinkedRow = MessageRow & { epoch: string; thread_indexed: number | null };
type Links = ReturnType<typeof summaryThreadLinks>;

export function threadCountOperations(index: IndexDatabase) {
  return {
    /** `anchors` is a JSON list of `ThreadAnchor`. */
    countThreads(accountId: string, anchors: string, scopes: readonly ThreadScope[]): ThreadCounts {
      const isPending =
        index.sql.get`SELECT 1 FROM messages WHERE thread_indexed IS NULL LIMIT 1` !== undefined;
      const counter = new ThreadCounter(index, accountId, scopes, isPending);
      const counts = (JSON.parse(anchors) as ThreadAnchor[]).map((anchor) => counter.count(anchor));
      return { counts, isPending };
    },
  };
}

/** Counts conversations for one page of messages, which share the looked-up rows. */
class ThreadCounter {
  readonly #index: IndexDatabase;
  readonly #account: string;
  readonly #scopes: Map<string, ThreadScope>;
  /** True when every count may be too low, because links are missing. */
  readonly #isPartial: boolean;
  readonly #rowsByLink = new Map<string, LinkedRow[]>();
  readonly #linksByRow = new Map<string, Links>();
  #rowsLeft = MAX_THREAD_PAGE_ROWS;
  #anchorsLeft = MAX_THREAD_PAGE_ANCHORS;
  #visitsLeft = MAX_THREAD_PAGE_VISITS;

  constructor(index: IndexDatabase, accountId: string, scopes: readonly ThreadScope[], isPending: boolean) {
    this.#index = index;
    this.#account = accountKey(index.keys, accountId);
    this.#scopes = new Map(
      scopes.map((scope) => [epochKeys(index.keys, accountId, scope.path, scope.uidValidity).epoch, scope]),
    );
    this.#isPartial =
      isPending ||
      index.sql
        .get`SELECT 1 FROM messages WHERE account = ${this.#account} AND thread_indexed = 2 LIMIT 1` !==
        undefined;
  }

  count(anchor: ThreadAnchor): ThreadCount | undefined {
    const { id, links } = summaryThreadLinks({ messageId: '', ...anchor });
    if (links.length === 0 || this.#anchorsLeft === 0 || this.#visitsLeft === 0) return undefined;
    this.#anchorsLeft -= 1;
    // Copies in several folders count as one message. Without a Message-ID, each copy counts.
    const members = new Set([id ?? messageKeys(this.#index.keys, anchor).id]);
    const frontier = new Set(links);
    let isPartial = this.#isPartial || links.length > MAX_INDEXED_THREAD_LINKS;
    // The loop also visits links that are added to the set while it runs.
    for (const link of frontier) {
      const rows = this.#lookUp(link);
      if (!rows) return { count: members.size, partial: true };
      if (rows.length > MAX_THREAD_ROWS_PER_LINK) isPartial = true;
      for (const row of rows.slice(0, MAX_THREAD_ROWS_PER_LINK)) {
        if (this.#visitsLeft === 0) return { count: members.size, partial: true };
        this.#visitsLeft -= 1;
        if (!this.#isInScope(row, anchor)) continue;
        const found = this.#linksOf(row);
        members.add(found.id ?? row.id);
        if (row.thread_indexed !== 1) isPartial = true;
        for (const next of found.links) frontier.add(next);
      }
    }
    return { count: members.size, partial: isPartial };
  }

  /** Returns undefined when the page has reached its limit. */
  #lookUp(link: string): LinkedRow[] | undefined {
    const known = this.#rowsByLink.get(link);
    if (known) return known;
    if (this.#rowsByLink.size === MAX_THREAD_PAGE_LINKS || this.#rowsLeft <= 0) return undefined;
    const token = threadToken(this.#index.keys, this.#account, link);
    const rows = this.#index.sql.all`
      SELECT id, epoch, thread_indexed, blob, data
      FROM thread_links JOIN messages ON messages.id = thread_links.message
      WHERE thread_links.account = ${this.#account} AND token = ${token}
      ORDER BY thread_links.message LIMIT ${MAX_THREAD_ROWS_PER_LINK + 1}` as LinkedRow[];
    this.#rowsLeft -= rows.length;
    this.#rowsByLink.set(link, rows);
    return rows;
  }

  #isInScope({ epoch }: LinkedRow, anchor: ThreadAnchor): boolean {
    const scope = this.#scopes.get(epoch);
    if (!scope) return false;
    return scope.path === anchor.folder
      ? (scope.uidValidity ?? '') === (anchor.uidValidity ?? '')
      : !scope.isolated;
  }

  #linksOf(row: LinkedRow): Links {
    const known = this.#linksByRow.get(row.id);
    if (known) return known;
    const links = summaryThreadLinks(openMessage(this.#index, row).summary);
    this.#linksByRow.set(row.id, links);
    return links;
  }
}
