import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import type { ImapFolderState } from '../services/archive/archive-folder-state.ts';
import { archiveMethodChanged, preservedMethodArchive } from '../services/archive/archive-method.ts';
import type { MailArchive } from '../services/archive/mail-archive.ts';
import { mailboxIdentity, matchesMailboxIdentity } from '../services/archive/mailbox-identity.ts';
import type {
  ArchiveMailboxWindow,
  ArchiveSummary,
  FlagRecord,
  MailProvider,
} from '../services/mail/mail-provider.ts';
import { FailedMessages } from './failed-messages.ts';
import { scanWindow, type UidRange } from './window-scan.ts';

const FLAGS_EVERY_MS = 60_000;
const AUDIT_EVERY_MS = 3_600_000;
const FLAG_WINDOW = 512;
/** The sync service answers each question with a request of its own to the mail server. */
const WINDOWS = {
  direct: { metadata: 512, download: 24 },
  connected: { metadata: 48, download: 6 },
};
const MAX_DOWNLOADS = 4;
const DOWNLOAD_BUDGET_MS = 5_000;
const RETRIES_PER_STEP = 4;
/** The disk takes several small files in the time of one. */
const STORED_AT_ONCE = 24;
/** What is wrong with one message only. */
const MESSAGE_FAILURES = ['ARCHIVE_INCOMPLETE', 'ARCHIVE_FETCH_INCOMPLETE', 'TOO_LARGE'];

export type FolderStep = {
  archive: MailArchive;
  mail: Pick<MailProvider, 'withArchiveMailbox'>;
  account: MailAccount;
  path: string;
  signal: AbortSignal;
  retriesFailures: boolean;
  /** Messages whose copies were damaged. */
  wanted: readonly number[];
  onChange: () => void;
  /** The stored copy is of another mailbox: reading the folder list anew decides what becomes of it. */
  onForeignCopy: () => void;
};

/**
 * Brings the copy of one folder one step further and tells whether there is more to do. The first download goes from
 * the newest message to the oldest; what arrives meanwhile lies above the head and goes first.
 */
export async function scanFolder(step: FolderStep): Promise<boolean> {
  const { archive, mail, account, path, signal, onForeignCopy } = step;
  const stored = (await archive.getFolder(account.id, path)) as ImapFolderState | null;
  signal.throwIfAborted();
  if (stored && archiveMethodChanged(account, stored)) throw new UserError(preservedMethodArchive);
  if (stored && !matchesMailboxIdentity(account, stored.mailboxId)) {
    onForeignCopy();
    return false;
  }
  return mail.withArchiveMailbox(
    account,
    path,
    async (window) => {
      const isKnown = stored?.uidValidity === window.uidValidity;
      const state = isKnown ? stored : await newFolderState(account, window);
      const scan = new FolderScan(step, window, state);
      if (!isKnown) await scan.begin(stored?.ready ?? false);
      return scan.run();
    },
    signal,
  );
}

async function newFolderState(account: MailAccount, window: ArchiveMailboxWindow): Promise<ImapFolderState> {
  const { first, last } = await window.bounds();
  const { uidValidity, headUid } = window;
  const methodEpoch = account.cloudConnection?.methodEpoch ?? 0;
  return {
    mailboxId: mailboxIdentity(account),
    uidValidity,
    headUid,
    floorUid: first || headUid + 1,
    backfillTo: last,
    ready: last === 0,
    failed: [],
    auditTo: 0,
    auditAfter: Date.now() + AUDIT_EVERY_MS,
    ...(methodEpoch > 0 && { methodEpoch }),
  };
}

class FolderScan {
  readonly #step: FolderStep;
  readonly #window: ArchiveMailboxWindow;
  readonly #limits: { metadata: number; download: number };
  readonly #failed: FailedMessages;
  readonly #wasBackfilling: boolean;
  #state: ImapFolderState;
  #isNew = false;
  /** Something that listings show is different now. */
  #hasChanged = false;

  constructor(step: FolderStep, window: ArchiveMailboxWindow, state: ImapFolderState) {
    this.#step = step;
    this.#window = window;
    this.#state = state;
    this.#limits = step.account.cloudConnection ? WINDOWS.connected : WINDOWS.direct;
    this.#failed = new FailedMessages(state.failed);
    this.#wasBackfilling = state.backfillTo > 0;
  }

  async begin(replacesReadyCopy: boolean): Promise<void> {
    this.#isNew = true;
    this.#hasChanged = replacesReadyCopy || this.#state.ready;
    await this.#save();
  }

  async run(): Promise<boolean> {
    const { retriesFailures, wanted } = this.#step;
    if (retriesFailures) this.#failed.retryAll();
    for (const uid of wanted) this.#failed.request(uid);
    const isDownloading = !this.#isDownloaded;
    await this.#refreshFlags(isDownloading);
    if (isDownloading) await this.#download();
    else if (this.#state.headUid > 0) await this.#audit();
    if (this.#isDownloaded || retriesFailures || wanted.length > 0) await this.#retryFailed();
    await this.#finish();
    return !this.#isDownloaded || this.#state.auditTo > 0;
  }

  get #isDownloaded(): boolean {
    return this.#state.backfillTo === 0 && this.#state.headUid >= this.#window.headUid;
  }

  /** Keeps the marks of the newest messages current, also during a long first download. */
  async #refreshFlags(isDownloading: boolean): Promise<void> {
    const { ready, floorUid, headUid, auditTo, auditAfter, flagsCheckedAt = 0 } = this.#state;
    if (!ready || floorUid > headUid) return;
    const isBusy = isDownloading || auditTo > 0;
    const isDue = isBusy
      ? this.#step.retriesFailures || Date.now() - flagsCheckedAt >= FLAGS_EVERY_MS
      : auditAfter > Date.now();
    if (!isDue) return;
    const { listFlags, nearestUid } = this.#window;
    const range = { first: floorUid, last: headUid };
    const seen = await scanWindow<FlagRecord>({
      ...range,
      downwards: true,
      limit: FLAG_WINDOW,
      read: listFlags,
      nearestUid,
    });
    if (await this.#reconcile(seen, seen.rows)) this.#step.onChange();
    this.#state.flagsCheckedAt = Date.now();
  }

  async #download(): Promise<void> {
    const deadline = Date.now() + DOWNLOAD_BUDGET_MS;
    for (let batch = 0; batch < MAX_DOWNLOADS && !this.#isDownloaded && Date.now() < deadline; batch += 1) {
      if (batch > 0) await this.#save();
      const { headUid, floorUid, backfillTo } = this.#state;
      if (headUid < this.#window.headUid) {
        const arrived = { first: headUid + 1, last: this.#window.headUid };
        this.#state.headUid = (await this.#scan(arrived, false, this.#limits.download)).last;
      } else {
        const left = await this.#scan({ first: floorUid, last: backfillTo }, true, this.#limits.download);
        this.#state.backfillTo = this.#below(left);
      }
    }
  }

  /** Compares every stored message with the server once an hour, one window at a time. */
  async #audit(): Promise<void> {
    const { floorUid, headUid, auditTo, auditAfter } = this.#state;
    const isBeginning = auditTo === 0;
    if (isBeginning && auditAfter > Date.now()) return;
    const range = { first: floorUid, last: isBeginning ? headUid : auditTo };
    this.#state.auditTo = this.#below(await this.#scan(range, true, this.#limits.metadata));
    if (isBeginning) this.#state.flagsCheckedAt = Date.now();
    if (this.#state.auditTo === 0) this.#state.auditAfter = Date.now() + AUDIT_EVERY_MS;
  }

  /** One at a time, and after everything else is noted: such a message may cost the connection again. */
  async #retryFailed(): Promise<void> {
    const due = this.#failed.due().slice(0, RETRIES_PER_STEP);
    if (due.length > 0) await this.#save();
    for (const uid of due) await this.#scan({ first: uid, last: uid }, false, 1, true);
  }

  async #finish(): Promise<void> {
    const { archive, account, path, onChange } = this.#step;
    const wasReady = this.#state.ready;
    const isBackfilled = this.#state.backfillTo === 0;
    const hasFinished = isBackfilled && (this.#isNew || this.#wasBackfilling);
    // Before the state says that nothing is left to do: after a crash in between it would stay for ever.
    if (hasFinished) await archive.pruneEpochs(account.id, path, this.#state.uidValidity);
    this.#state.ready ||= isBackfilled;
    await this.#save();
    const isNewlyReady = this.#state.ready && !wasReady;
    if (isNewlyReady || (this.#state.ready && isBackfilled && (this.#hasChanged || hasFinished))) onChange();
  }

  /** The only place where messages are downloaded. Gives the range that now agrees with the server. */
  async #scan(range: UidRange, downwards: boolean, limit: number, isRetry = false): Promise<UidRange> {
    const { list, nearestUid } = this.#window;
    const seen = await scanWindow<ArchiveSummary>({ ...range, downwards, limit, read: list, nearestUid });
    if (seen.first > seen.last) return seen;
    const gone = await this.#storeMissing(downwards ? seen.rows.toReversed() : seen.rows, isRetry);
    const present = seen.rows.filter(({ uid }) => !gone.has(uid));
    this.#failed.keepListed(seen.first, seen.last, new Set(present.map(({ uid }) => uid)));
    if (await this.#reconcile(seen, present.map(withKnownPreview))) this.#hasChanged = true;
    return seen;
  }

  /** Names the messages that are gone from the server. */
  async #storeMissing(rows: readonly ArchiveSummary[], isRetry: boolean): Promise<Set<number>> {
    const { archive, signal } = this.#step;
    const areStored = await Promise.all(rows.map((row) => archive.has(row)));
    signal.throwIfAborted();
    const missing = rows.filter((row, index) => {
      if (areStored[index]) this.#failed.delete(row.uid);
      return !areStored[index] && (isRetry || !this.#failed.has(row.uid));
    });
    if (areStored.some(Boolean)) await this.#markReady();
    const gone = new Set<number>();
    const store = async (row: ArchiveSummary) => {
      if (!(await this.#store(row))) gone.add(row.uid);
    };
    const small = (await this.#window.prefetch?.(missing)) ?? new Set();
    await atOnce(
      missing.filter(({ uid }) => small.has(uid)),
      STORED_AT_ONCE,
      store,
    );
    for (const row of missing) if (!small.has(row.uid)) await store(row);
    return gone;
  }

  /** False when the message is gone. */
  async #store(row: ArchiveSummary): Promise<boolean> {
    const { archive, signal } = this.#step;
    signal.throwIfAborted();
    try {
      const isStored = await this.#window.download(
        row.uid,
        (source, expectedSize) => archive.put(row, row, source, { expectedSize, signal }),
        { summary: row },
      );
      this.#failed.delete(row.uid);
      if (isStored) {
        this.#hasChanged = true;
        await this.#markReady();
      }
      return true;
    } catch (error) {
      signal.throwIfAborted();
      const code = errorCode(error) ?? '';
      if (code === 'NOT_FOUND') return false;
      if (!MESSAGE_FAILURES.includes(code)) throw error;
      this.#failed.add(row.uid);
      // At once: when the connection was lost with it, the next step must not begin with the same message.
      await this.#save();
      return true;
    }
  }

  /** Listings may use the copy from its first message on. */
  async #markReady(): Promise<void> {
    if (this.#state.ready) return;
    this.#state.ready = true;
    await this.#save();
    this.#step.onChange();
  }

  async #reconcile(
    { first, last }: UidRange,
    rows: readonly (ArchiveSummary | FlagRecord)[],
  ): Promise<boolean> {
    const { archive, account, path, signal } = this.#step;
    signal.throwIfAborted();
    return (await archive.reconcile(account.id, path, this.#state.uidValidity, first, last, rows)) > 0;
  }

  async #save(): Promise<void> {
    const { archive, account, path, signal } = this.#step;
    signal.throwIfAborted();
    this.#state.failed = this.#failed.list();
    await archive.setFolder(account.id, path, this.#state);
  }

  /** The highest UID left on the way down; 0 at the end. */
  #below({ first }: UidRange): number {
    return first > this.#state.floorUid ? first - 1 : 0;
  }
}

/** A listing of the server has no previews; one that was stored with the message stays. */
function withKnownPreview(row: ArchiveSummary): ArchiveSummary | Omit<ArchiveSummary, 'preview'> {
  if (row.preview !== '') return row;
  const { preview: _preview, ...known } = row;
  return known;
}

/** Works through a list, on so many entries at a time. The first failure is told when all of them have ended. */
async function atOnce<Entry>(
  entries: readonly Entry[],
  count: number,
  work: (entry: Entry) => Promise<void>,
) {
  const waiting = entries.values();
  const workers = Array.from({ length: count }, async () => {
    for (const entry of waiting) await work(entry);
  });
  const failure = (await Promise.allSettled(workers)).find(({ status }) => status === 'rejected');
  if (failure) throw (failure as PromiseRejectedResult).reason;
}
