import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ImapFolderState } from '../services/archive/archive-folder-state.ts';
import { archiveMethodChanged, preservedMethodArchive } from '../services/archive/archive-method.ts';
import type { MailArchive } from '../services/archive/mail-archive.ts';
import { mailboxIdentity, matchesMailboxIdentity } from '../services/archive/mailbox-identity.ts';
import type { ArchiveMailboxWindow, FlagRecord, MailProvider } from '../services/mail/mail-provider.ts';
import { FolderCopy, type Scan } from './folder-copy.ts';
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

export type FolderStep = {
  archive: MailArchive;
  mail: Pick<MailProvider, 'withArchiveMailbox'>;
  account: MailAccount;
  path: string;
  signal: AbortSignal;
  /** Settles when nothing more urgent needs the connection to the mail servers. */
  myTurn: () => Promise<void>;
  retriesFailures: boolean;
  /** Messages whose copies were damaged. */
  wanted: readonly number[];
  onChange: () => void;
  /** The stored copy is of another mailbox: reading the folder list anew decides what becomes of it. */
  onForeignCopy: () => void;
};

type Progress = Pick<ImapFolderState, 'headUid' | 'backfillTo'>;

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
  readonly #copy: FolderCopy;
  readonly #limits: { metadata: number; download: number };
  readonly #wasBackfilling: boolean;
  #isNew = false;

  constructor(step: FolderStep, window: ArchiveMailboxWindow, state: ImapFolderState) {
    this.#step = step;
    this.#window = window;
    this.#copy = new FolderCopy(step, window, state);
    this.#limits = step.account.cloudConnection ? WINDOWS.connected : WINDOWS.direct;
    this.#wasBackfilling = state.backfillTo > 0;
  }

  async begin(replacesReadyCopy: boolean): Promise<void> {
    this.#isNew = true;
    this.#copy.hasChanged = replacesReadyCopy || this.#copy.state.ready;
    await this.#copy.save();
  }

  async run(): Promise<boolean> {
    const { retriesFailures, wanted } = this.#step;
    const { state, failed } = this.#copy;
    if (retriesFailures) failed.retryAll();
    for (const uid of wanted) failed.request(uid);
    const isDownloading = !this.#isWhole(state);
    await this.#refreshFlags(isDownloading);
    if (isDownloading) await this.#download();
    else if (state.headUid > 0) await this.#audit();
    if (this.#isWhole(state) || retriesFailures || wanted.length > 0) await this.#retryFailed();
    await this.#finish();
    return !this.#isWhole(state) || state.auditTo > 0;
  }

  /** Keeps the marks of the newest messages current, also during a long first download. */
  async #refreshFlags(isDownloading: boolean): Promise<void> {
    const { state } = this.#copy;
    const { ready, floorUid, headUid, auditTo, auditAfter, flagsCheckedAt = 0 } = state;
    if (!ready || floorUid > headUid) return;
    const isBusy = isDownloading || auditTo > 0;
    const isDue = isBusy
      ? this.#step.retriesFailures || Date.now() - flagsCheckedAt >= FLAGS_EVERY_MS
      : auditAfter > Date.now();
    if (!isDue) return;
    const { listFlags: read, nearestUid } = this.#window;
    const newest = { first: floorUid, last: headUid, downwards: true, limit: FLAG_WINDOW };
    const seen = await scanWindow<FlagRecord>({ ...newest, read, nearestUid });
    if (await this.#copy.reconcile(seen, seen.rows)) this.#step.onChange();
    state.flagsCheckedAt = Date.now();
  }

  /** Fetches the next window while the last ones are being stored. What is stored is noted window by window. */
  async #download(): Promise<void> {
    const { state } = this.#copy;
    const deadline = Date.now() + DOWNLOAD_BUDGET_MS;
    let planned: Progress = { headUid: state.headUid, backfillTo: state.backfillTo };
    let noted = Promise.resolve();
    try {
      for (let count = 0; count < MAX_DOWNLOADS && Date.now() < deadline; count += 1) {
        if (this.#isWhole(planned)) break;
        const { progress, verified } = await this.#downloadAfter(planned);
        planned = progress;
        noted = Promise.all([noted, verified]).then(() => {
          Object.assign(state, progress);
          return this.#copy.save();
        });
        noted.catch(() => {});
      }
    } finally {
      await noted;
    }
  }

  async #downloadAfter({ headUid, backfillTo }: Progress) {
    const limit = this.#limits.download;
    if (headUid < this.#window.headUid) {
      const arrived = { first: headUid + 1, last: this.#window.headUid };
      const { range, verified } = await this.#copy.download({ ...arrived, downwards: false, limit });
      return { verified, progress: { headUid: range.last, backfillTo } };
    }
    const left = { first: this.#copy.state.floorUid, last: backfillTo };
    const { range, verified } = await this.#copy.download({ ...left, downwards: true, limit });
    return { verified, progress: { headUid, backfillTo: this.#below(range) } };
  }

  /** Compares every stored message with the server once an hour, one window at a time. */
  async #audit(): Promise<void> {
    const { state } = this.#copy;
    const isBeginning = state.auditTo === 0;
    if (isBeginning && state.auditAfter > Date.now()) return;
    const unchecked = { first: state.floorUid, last: isBeginning ? state.headUid : state.auditTo };
    const range = await this.#verify({ ...unchecked, downwards: true, limit: this.#limits.metadata });
    state.auditTo = this.#below(range);
    if (isBeginning) state.flagsCheckedAt = Date.now();
    if (state.auditTo === 0) state.auditAfter = Date.now() + AUDIT_EVERY_MS;
  }

  /** One at a time, and after everything else is noted: such a message may cost the connection again. */
  async #retryFailed(): Promise<void> {
    const due = this.#copy.failed.due().slice(0, RETRIES_PER_STEP);
    if (due.length > 0) await this.#copy.save();
    for (const uid of due) {
      await this.#verify({ first: uid, last: uid, downwards: false, limit: 1, isRetry: true });
    }
  }

  async #verify(scan: Scan): Promise<UidRange> {
    const { range, verified } = await this.#copy.download(scan);
    await verified;
    return range;
  }

  async #finish(): Promise<void> {
    const { archive, account, path, onChange } = this.#step;
    const { state, hasChanged } = this.#copy;
    const wasReady = state.ready;
    const isBackfilled = state.backfillTo === 0;
    const hasFinished = isBackfilled && (this.#isNew || this.#wasBackfilling);
    // Before the state says that nothing is left to do: after a crash in between it would stay for ever.
    if (hasFinished) await archive.pruneEpochs(account.id, path, state.uidValidity);
    state.ready ||= isBackfilled;
    await this.#copy.save();
    const isNewlyReady = state.ready && !wasReady;
    if (isNewlyReady || (state.ready && isBackfilled && (hasChanged || hasFinished))) onChange();
  }

  #isWhole({ headUid, backfillTo }: Progress): boolean {
    return backfillTo === 0 && headUid >= this.#window.headUid;
  }

  /** The highest UID left on the way down; 0 at the end. */
  #below({ first }: UidRange): number {
    return first > this.#copy.state.floorUid ? first - 1 : 0;
  }
}
