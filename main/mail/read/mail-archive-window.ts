import { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isUidValidity } from '../../../shared/mail/message.ts';
import { fail, folderName, messageUid } from '../../kit/input/mail-input.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { ArchiveMailboxWindow, ArchiveSummary, FlagRecord } from '../access/mail-access.ts';
import { ARCHIVE_FETCH_UIDS, MAX_ARCHIVE_UIDS, PREVIEW_BYTES } from '../access/mail-limits.ts';
import type { FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch, highestUid, mailboxEpoch } from '../imap/imap-values.ts';
import { parseMail } from '../letter/parse-mail.ts';
import { BEGINNING_BYTES } from '../letter/source-preview.ts';
import { fetchPreviewParts, type PreviewPart, previewOf, previewPart } from '../list/mail-preview.ts';
import { SUMMARY_ITEMS, serializeMessage } from '../list/message-summary.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { incompleteMessage, UnexpectedSize, wholeMessage } from './whole-message.ts';

/** The total size of messages kept in memory at once. */
const MAX_TOGETHER_BYTES = 2 * 1024 * 1024;
type DownloadOptions = Parameters<ArchiveMailboxWindow['download']>[2];

/** Opens a folder for one pass of the archive download. Nothing on the server is changed. */
export async function withArchiveMailbox<Result>(
  context: MailServiceContext,
  account: MailAccount,
  path: string,
  operation: (window: ArchiveMailboxWindow) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const folder = folderName(path);
  const isAwaited = () => context.connections.of(account.id).isAwaited;
  const work = async (client: ImapClient, direct: DirectAccount) => {
    await client.openMailbox(folder, { readOnly: true });
    const uidValidity = mailboxEpoch(client);
    if (!isUidValidity(uidValidity)) fail('Сервер не сообщил версию папки.', 'ARCHIVE_UIDVALIDITY');
    const headUid = await highestUid(client);
    const pass = new FolderPass(client, direct, folder, uidValidity, headUid, signal);
    return operation(Object.assign(pass, { isAwaited }));
  };
  return withClient(context, account, work, { signal });
}

/** Its methods are bound, so that callers can destructure it. */
class FolderPass implements ArchiveMailboxWindow {
  readonly uidValidity: string;
  readonly headUid: number;
  readonly changes?: NonNullable<ArchiveMailboxWindow['changes']>;
  readonly marks?: NonNullable<ArchiveMailboxWindow['marks']>;
  readonly #client: ImapClient;
  readonly #account: DirectAccount;
  readonly #folder: string;
  readonly #signal: AbortSignal | undefined;
  /** The text part of each listed message that the server can read, for a preview if the beginning isn't enough. */
  readonly #parts = new Map<number, PreviewPart | undefined>();

  constructor(
    client: ImapClient,
    account: DirectAccount,
    folder: string,
    uidValidity: string,
    headUid: number,
    signal: AbortSignal | undefined,
  ) {
    this.#client = client;
    this.#account = account;
    this.#folder = folder;
    this.uidValidity = uidValidity;
    this.headUid = headUid;
    this.#signal = signal;
    const { highestModseq: modseq, exists = 0 } = client.mailbox ?? {};
    if (modseq) this.changes = { modseq, exists, since: this.#changedSince };
    else this.marks = { exists, of: this.#markedOf };
  }

  bounds = async (): Promise<{ first: number; last: number }> => {
    this.#assertCurrent();
    const exists = this.#client.mailbox?.exists ?? 0;
    if (exists === 0) return { first: 0, last: 0 };
    const rows = await this.#client.fetchBySequence(exists === 1 ? '1' : `1,${exists}`, { uid: true });
    this.#assertCurrent();
    const uids = rows.map(({ uid }) => messageUid(uid));
    const inside = uids.filter((uid) => uid <= this.headUid);
    if (inside.length === 0) return { first: 0, last: 0 };
    // The last message arrived after the pass began, so the highest UID before it is unknown and `headUid` is used.
    const last = inside.length < uids.length ? this.headUid : Math.max(...inside);
    return { first: Math.min(...inside), last };
  };

  list = async (
    first: number,
    last: number,
    options: { splitFetch?: boolean } = {},
  ): Promise<ArchiveSummary[]> => {
    this.#assertCurrent();
    const end = this.#endOfRange(first, last);
    const step = options.splitFetch ? ARCHIVE_FETCH_UIDS : MAX_ARCHIVE_UIDS;
    const summaries: ArchiveSummary[] = [];
    for (let start = Number(first); start <= end; start += step) {
      const rows = await this.#fetch(start, Math.min(end, start + step - 1), SUMMARY_ITEMS);
      summaries.push(...rows.map((row) => this.#summary(row)));
    }
    return summaries.sort((a, b) => a.uid - b.uid);
  };

  listFlags = async (first: number, last: number): Promise<FlagRecord[]> => {
    this.#assertCurrent();
    const end = this.#endOfRange(first, last);
    if (end < first) return [];
    const rows = await this.#fetch(Number(first), end, { uid: true, flags: true });
    return rows.map(flagRecord);
  };

  #changedSince = async (changedSince: string): Promise<FlagRecord[]> => {
    this.#assertCurrent();
    if (this.headUid === 0) return [];
    const rows = await this.#fetch(1, this.headUid, { flags: true, changedSince });
    return rows.map(flagRecord);
  };

  #markedOf = async (first: number, last: number): Promise<{ unread: number[]; starred: number[] }> => {
    this.#assertCurrent();
    const uid = `${messageUid(first)}:${messageUid(last)}`;
    const unread = await this.#client.search({ uid, seen: false });
    const starred = await this.#client.search({ uid, flagged: true });
    this.#assertCurrent();
    return { unread, starred };
  };

  /** Uses a binary search by sequence number, because those have no gaps. */
  nearestUid = async (first: number, last: number, older: boolean): Promise<number> => {
    this.#assertCurrent();
    const lower = messageUid(first);
    const upper = Math.min(messageUid(last), this.headUid);
    const exists = this.#client.mailbox?.exists ?? 0;
    if (lower > upper || exists === 0) return 0;
    let expunged = false;
    const stopWatching = this.#client.onExpunge(() => {
      expunged = true;
    });
    try {
      let nearest = 0;
      let low = 1;
      let high = exists;
      while (low <= high) {
        const middle = Math.floor((low + high) / 2);
        const [row] = await this.#client.fetchBySequence(String(middle), { uid: true });
        this.#assertCurrent();
        if (expunged || this.#client.mailbox?.exists !== exists || !row) {
          return fail('Список писем изменился во время загрузки архива.', 'STALE_MAILBOX');
        }
        if (row.uid >= lower && row.uid <= upper) nearest = row.uid;
        if (older ? row.uid <= upper : row.uid < lower) low = middle + 1;
        else high = middle - 1;
      }
      return nearest;
    } finally {
      stopWatching();
    }
  };

  fetchSmall = async (listed: readonly ArchiveSummary[]): Promise<Map<number, Buffer>> => {
    this.#assertCurrent();
    let room = MAX_TOGETHER_BYTES;
    const small = listed.filter(({ size }) => {
      // A size of 0 means that the server can't read the letter, or doesn't know its size.
      if (size === 0 || size > BEGINNING_BYTES || size > room) return false;
      room -= size;
      return true;
    });
    if (small.length === 0) return new Map();
    const sources = await this.#sources(small.map(({ uid }) => uid)).catch((error: unknown) => {
      // One of the letters is damaged. `download` finds out which.
      if (refusalOf(error) !== 'letter') throw error;
      return new Map<number, Buffer>();
    });
    const unexpected = small.filter(({ uid, size }) => sources.has(uid) && sources.get(uid)?.length !== size);
    if (unexpected.length === 0) return sources;
    const again = await this.#sources(unexpected.map(({ uid }) => uid));
    for (const { uid } of unexpected) {
      // Letters that differ between two requests are left to `download`, which reports the problem.
      if (!again.get(uid)?.equals(sources.get(uid) as Buffer)) sources.delete(uid);
    }
    return sources;
  };

  async #sources(uids: readonly number[]): Promise<Map<number, Buffer>> {
    const rows = await this.#client.fetch(uids, {
      uid: true,
      source: true,
    });
    this.#assertCurrent();
    return new Map(rows.flatMap(({ uid, source }) => (source ? [[uid, source]] : [])));
  }

  download = async <Result>(
    requested: number,
    consume: (source: Readable, expectedSize: number) => Promise<Result>,
    { summary, canRepeat = false }: DownloadOptions = {},
  ): Promise<Result> => {
    this.#assertCurrent();
    const uid = messageUid(requested);
    if (uid > this.headUid) fail('Письмо появилось после начала загрузки папки.', 'STALE_MAILBOX');
    // The server has just failed to read this letter, and may close the connection each time.
    if (summary?.size === 0 && !this.#parts.has(uid)) return incompleteMessage();
    try {
      return await this.#transfer(uid, consume, summary);
    } catch (error) {
      if (!canRepeat || !(error instanceof UnexpectedSize)) throw error;
      // Some servers announce a wrong size. If the letter ends twice at the same place, it is complete.
      return this.#transfer(uid, consume, summary, error.receivedBytes);
    }
  };

  async #transfer<Result>(
    uid: number,
    consume: (source: Readable, expectedSize: number) => Promise<Result>,
    summary: ArchiveSummary | undefined,
    knownSize?: number,
  ): Promise<Result> {
    const message = await this.#client.download(uid).catch((error: unknown) => {
      if (refusalOf(error) !== 'letter') throw error;
      return incompleteMessage(error);
    });
    if (!message) return this.#explainMissing(uid);
    const { content, expectedSize } = message;
    try {
      const size = knownSize ?? expectedSize;
      if (size === undefined) return fail('Сервер не сообщил размер письма.', 'ARCHIVE_FETCH_INCOMPLETE');
      const capture = async (beginning: Buffer) => {
        if (summary?.preview === '') await this.#capturePreview(summary, beginning, size);
      };
      const source = Readable.from(wholeMessage(content, size, capture), { objectMode: false });
      const result = await consume(source, size);
      this.#assertCurrent();
      return result;
    } catch (error) {
      this.#signal?.throwIfAborted();
      throw error;
    } finally {
      content.destroy();
    }
  }

  async #explainMissing(uid: number): Promise<never> {
    const rows = await this.#client.fetch([uid], { uid: true });
    this.#assertCurrent();
    if (rows.some((row) => row.uid === uid)) return incompleteMessage();
    return fail('Письмо больше не существует в этой папке', 'NOT_FOUND');
  }

  async #capturePreview(summary: ArchiveSummary, beginning: Buffer, size: number): Promise<void> {
    const letter = await parseMail(Readable.from([beginning])).catch(() => undefined);
    summary.preview = previewOf(letter?.text ?? '');
    const part = this.#parts.get(summary.uid);
    if (summary.preview !== '' || size <= beginning.length || !part) return;
    this.#signal?.throwIfAborted();
    await fetchPreviewParts(this.#client, [{ uid: summary.uid, part }], PREVIEW_BYTES, (_, text) => {
      summary.preview = previewOf(text);
    });
    this.#signal?.throwIfAborted();
  }

  async #fetch(
    first: number,
    last: number,
    items: Parameters<ImapClient['fetch']>[1],
  ): Promise<FetchedMessage[]> {
    const rows = await this.#client.fetch(`${first}:${last}`, items);
    this.#assertCurrent();
    return rows;
  }

  #summary(row: FetchedMessage): ArchiveSummary {
    const { uid, flags, size, emailId, headers } = row;
    if (!flags || size === undefined) return incompleteData();
    if (headers) this.#parts.set(uid, previewPart(row.bodyStructure));
    const summary = serializeMessage(this.#account, this.#folder, row, this.uidValidity);
    return { references: [], inReplyTo: '', ...summary, ...(emailId && { emailId }), flags: [...flags] };
  }

  /** The last UID of the range in this pass; lower than `first` if there is none. */
  #endOfRange(first: number, last: number): number {
    const lower = messageUid(first);
    const upper = messageUid(last);
    if (upper < lower || upper - lower >= MAX_ARCHIVE_UIDS) fail('Некорректный диапазон архива.');
    return Math.min(upper, this.headUid);
  }

  #assertCurrent(): void {
    this.#signal?.throwIfAborted();
    // Without an open folder the connection is lost, and the next command reports that.
    if (this.#client.mailbox) assertMailboxEpoch(this.#client, this.uidValidity);
  }
}

function flagRecord({ uid, flags }: FetchedMessage): FlagRecord {
  if (!flags) return incompleteData();
  return { uid, flags: [...flags], read: flags.has('\\Seen'), starred: flags.has('\\Flagged') };
}

function incompleteData(): never {
  return fail('Сервер вернул неполные данные для архива.', 'ARCHIVE_FETCH_INCOMPLETE');
}
