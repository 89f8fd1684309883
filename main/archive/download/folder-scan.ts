import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { matchesMailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { ArchiveMailboxWindow } from '../../mail/access/mail-access.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import { archiveMethodChanged, copyMark, preservedMethodArchive } from '../store/copy-mark.ts';
import { FailedMessages } from './failed-messages.ts';
import { FolderCopy, type ListedRange, type Scan } from './folder-copy.ts';
import type { FolderStep } from './folder-step.ts';
import { intactRecord } from './intact-record.ts';
import { NewestMessages } from './newest-messages.ts';
import { noticeRestoredFolder } from './restored-folder.ts';
import { UID_WINDOW, type UidRange } from './window-scan.ts';

const FLAGS_EVERY_MS = 60_000;
const AUDIT_MS = 3_600_000;
/** A server's change counter may be wrong, so it is trusted only for this long. */
const LONGEST_TRUST_MS = 24 * AUDIT_MS;
/** Smaller for connected mailboxes, because the sync service sends a separate request to the mail server for each one. */
const WINDOWS = {
  direct: { metadata: 512, download: 24 },
  connected: { metadata: 48, download: 6 },
};
/** The number of downloaded windows that may wait for the disk. */
const MAX_STORING = 4;
/**
 * The next messages are fetched while the last ones are stored, but at the end of a step the server isn't used until all
 * are stored. A step therefore downloads for at least this long before another folder has its turn.
 */
const LEAST_DOWNLOAD_MS = 1_000;
/**
 * Many servers read the whole folder when opening it. A step therefore works at least four times as long as opening
 * took, so that opening takes at most a fifth of the time.
 */
const WORK_PER_OPENING = 4;
const DOWNLOAD_SESSION_BUDGET_MS = 5_000;
const RETRIES_PER_STEP = 4;

/** `unchanged` means that the folder needn't be looked at before its next change. */
type ScanEnd = 'more' | 'done' | 'unchanged';

type Progress = Pick<ImapFolderState, 'headUid' | 'backfillTo'>;
/** The next messages to download, and the folder's progress after them. */
type NextRange = { listed: ListedRange; progress: Progress };

/**
 * Continues the copy of one folder by one step. The first download goes from the newest message to the oldest;
 * messages that arrive meanwhile are downloaded first.
 */
export async function scanFolder(step: FolderStep): Promise<ScanEnd> {
  const { archive, mail, account, path, signal, closing, onForeignCopy } = step;
  const stored = (await intactRecord(archive.getFolder(account.id, path))) as ImapFolderState | null;
  signal.throwIfAborted();
  if (stored && archiveMethodChanged(account, stored)) throw new UserError(preservedMethodArchive);
  if (stored && !matchesMailboxIdentity(account, stored.mailboxId)) {
    onForeignCopy();
    return 'done';
  }
  // Failed messages are retried after some minutes, much sooner than an unchanged folder is looked at.
  if (stored && isAsListed(stored, step)) return stored.failed.length > 0 ? 'done' : 'unchanged';
  let scan = undefined as FolderScan | undefined;
  const askedAt = performance.now();
  const fetch = async (window: ArchiveMailboxWindow) => {
    const isKnown = stored?.uidValidity === window.uidValidity;
    if (isKnown) await noticeRestoredFolder(step, window, stored);
    const state = isKnown ? stored : await newFolderState(account, window);
    scan = new FolderScan(step, window, state, askedAt);
    if (!isKnown) await scan.begin(stored?.ready ?? false);
    await scan.fetch();
    return scan;
  };
  try {
    const fetched = await mail.withArchiveMailbox(account, path, fetch, closing);
    return (await fetched.finish()) ? 'more' : 'done';
  } finally {
    // All work of a step must have ended when the step ends.
    await scan?.settled();
  }
}

/** Whether the copy is complete and up to date, and no check or retry is due. */
function isAsListed(
  state: ImapFolderState,
  { listed, retriesFailures, wanted, wasTouched }: FolderStep,
): boolean {
  const { uidValidity, headUid, backfillTo, ready, followed, auditTo, auditAfter, failed } = state;
  const isWhole = ready && backfillTo === 0 && auditTo === 0 && !isPauseOver(auditAfter, AUDIT_MS);
  const isWanted = retriesFailures || wanted.length > 0 || new FailedMessages(failed).due().length > 0;
  if (!listed || !followed || !isWhole || isWanted || wasTouched) return false;
  const { modseq, exists } = followed;
  return sameJson(listed, { uidValidity, headUid, modseq, exists });
}

async function newFolderState(account: MailAccount, window: ArchiveMailboxWindow): Promise<ImapFolderState> {
  const { first, last } = await window.bounds();
  const { uidValidity, headUid, changes } = window;
  return {
    ...copyMark(account),
    uidValidity,
    headUid,
    floorUid: first || headUid + 1,
    backfillTo: last,
    ready: last === 0,
    failed: [],
    auditTo: 0,
    auditAfter: Date.now() + AUDIT_MS,
    ...auditedNow(window),
    ...(changes && { followed: { modseq: changes.modseq, exists: changes.exists, headUid } }),
  };
}

function auditedNow({ changes }: ArchiveMailboxWindow): Pick<ImapFolderState, 'audited'> {
  return changes ? { audited: { modseq: changes.modseq, exists: changes.exists, at: Date.now() } } : {};
}

/** Whether the server reports no change since the last audit began, and that audit is recent enough to rely on. */
function isAsAudited({ audited }: ImapFolderState, { changes }: ArchiveMailboxWindow): boolean {
  if (!audited || !changes || isPauseOver(audited.at + LONGEST_TRUST_MS, LONGEST_TRUST_MS)) return false;
  return audited.modseq === changes.modseq && audited.exists === changes.exists;
}

class FolderScan {
  readonly #step: FolderStep;
  readonly #window: ArchiveMailboxWindow;
  readonly #copy: FolderCopy;
  readonly #newest: NewestMessages;
  readonly #limits: { metadata: number; download: number };
  /** When the folder was requested from the server. */
  readonly #askedAt: number;
  readonly #wasBackfilling: boolean;
  /** The folder's progress once everything fetched is stored. */
  #planned: Progress;
  #isNew = false;
  /** Resolves when everything fetched is stored and recorded in the folder's state. */
  #noted = Promise.resolve();

  constructor(step: FolderStep, window: ArchiveMailboxWindow, state: ImapFolderState, askedAt: number) {
    this.#step = step;
    this.#window = window;
    this.#askedAt = askedAt;
    this.#copy = new FolderCopy(step, window, state);
    this.#newest = new NewestMessages(step, window, this.#copy);
    this.#limits = step.account.cloudConnection ? WINDOWS.connected : WINDOWS.direct;
    this.#wasBackfilling = state.backfillTo > 0;
    this.#planned = { headUid: state.headUid, backfillTo: state.backfillTo };
  }

  async begin(replacesReadyCopy: boolean): Promise<void> {
    this.#isNew = true;
    this.#copy.hasChanged = replacesReadyCopy || this.#copy.state.ready;
    await this.#advance(this.#planned);
  }

  async fetch(): Promise<void> {
    const { retriesFailures, wanted } = this.#step;
    const { state, failed } = this.#copy;
    if (retriesFailures) failed.retryAll();
    for (const uid of wanted) failed.request(uid);
    const isDownloading = !this.#isWhole(state);
    await this.#refreshFlags(isDownloading);
    if (isDownloading) await this.#download();
    else if (state.headUid > 0) await this.#audit();
    if (this.#isWhole(this.#planned) || retriesFailures || wanted.length > 0) await this.#retryFailed();
  }

  /** Keeps the flags of the newest messages up to date, also during a long first download. */
  async #refreshFlags(isDownloading: boolean): Promise<void> {
    const { state } = this.#copy;
    const { ready, floorUid, headUid, auditTo, auditAfter, flagsCheckedAt = 0 } = state;
    if (!ready || floorUid > headUid) return;
    const isBusy = isDownloading || auditTo > 0;
    const { retriesFailures, wasTouched } = this.#step;
    const isDue = isBusy
      ? retriesFailures || wasTouched || isPauseOver(flagsCheckedAt + FLAGS_EVERY_MS, FLAGS_EVERY_MS)
      : !isPauseOver(auditAfter, AUDIT_MS);
    if (!isDue) return;
    await this.#newest.refresh();
    state.flagsCheckedAt = Date.now();
  }

  /** Fetches the next window while earlier ones are being stored. Progress is saved per window. */
  async #download(): Promise<void> {
    const begunAt = performance.now();
    const deadline = begunAt + DOWNLOAD_SESSION_BUDGET_MS;
    const noted: Promise<void>[] = [];
    let next = this.#nextAfter(this.#planned);
    let enoughAt: number | undefined;
    try {
      while (next) {
        const { listed, progress }: NextRange = await next;
        enoughAt ??= Math.max(begunAt + LEAST_DOWNLOAD_MS, this.#enoughAt());
        const isEnough = performance.now() >= enoughAt;
        // The next messages are listed on the server while these are being stored.
        next = isEnough ? undefined : this.#nextAfter(progress);
        next?.catch(() => {});
        await noted.at(-MAX_STORING);
        const { verified } = await this.#copy.download(listed);
        noted.push(this.#note(progress, verified));
        if (performance.now() >= deadline || this.#window.isAwaited?.()) return;
      }
    } finally {
      await Promise.allSettled([next]);
    }
  }

  /** The time from which the step has done enough to justify opening the folder. */
  #enoughAt(): number {
    const now = performance.now();
    return now + Math.min(DOWNLOAD_SESSION_BUDGET_MS, (now - this.#askedAt) * WORK_PER_OPENING);
  }

  #note(progress: Progress, verified: Promise<void>): Promise<void> {
    this.#planned = progress;
    this.#noted = allEnded([this.#noted, verified]).then(() => this.#advance(progress));
    // The failure is reported when the promise is awaited later.
    this.#noted.catch(() => {});
    return this.#noted;
  }

  async #advance(progress: Progress): Promise<void> {
    const { archive, account, path } = this.#step;
    const { state } = this.#copy;
    // Old copies are deleted before the state says that the download is complete. After a crash in between they would
    // otherwise never be deleted.
    if (this.#endsFirstDownload(progress)) await archive.pruneEpochs(account.id, path, state.uidValidity);
    Object.assign(state, progress);
    await this.#copy.save();
  }

  /** Undefined if everything is downloaded or today's limit is reached. */
  #nextAfter(progress: Progress): Promise<NextRange> | undefined {
    const letters = progress.headUid < this.#window.headUid ? 'arrived' : 'history';
    const isOver = this.#isWhole(progress) || this.#step.allowance?.isUsedUp(letters);
    return isOver ? undefined : this.#listAfter(progress);
  }

  async #listAfter({ headUid, backfillTo }: Progress): Promise<NextRange> {
    const limit = this.#limits.download;
    if (headUid < this.#window.headUid) {
      const arrived = { first: headUid + 1, last: this.#window.headUid };
      const listed = await this.#copy.list({ ...arrived, downwards: false, limit });
      return { listed, progress: { headUid: listed.last, backfillTo } };
    }
    const left = { first: this.#copy.state.floorUid, last: backfillTo };
    const listed = await this.#copy.list({ ...left, downwards: true, limit });
    return { listed, progress: { headUid, backfillTo: this.#below(listed) } };
  }

  /** Compares all stored messages with the server once an hour, window by window. */
  async #audit(): Promise<void> {
    const { state } = this.#copy;
    const isBeginning = state.auditTo === 0;
    if (isBeginning && !isPauseOver(state.auditAfter, AUDIT_MS)) return;
    if (isBeginning) {
      const isSame = isAsAudited(state, this.#window) && !this.#step.wasTouched;
      // Some servers always report the same change counter, so the newest messages are compared too.
      if (isSame && !(await this.#newest.compare())) {
        state.auditAfter = Date.now() + AUDIT_MS;
        return;
      }
      state.auditTo = state.headUid;
      Object.assign(state, auditedNow(this.#window));
    }
    const enoughAt = this.#enoughAt();
    do {
      const unchecked = { first: state.floorUid, last: state.auditTo, downwards: true, limit: UID_WINDOW };
      state.auditTo = this.#below(await this.#copy.compare(unchecked, this.#limits.metadata));
    } while (state.auditTo > 0 && performance.now() < enoughAt);
    if (isBeginning) state.flagsCheckedAt = Date.now();
    if (state.auditTo === 0) state.auditAfter = Date.now() + AUDIT_MS;
  }

  /**
   * Retries failed messages one at a time, after all other progress is saved, because such a message may break the
   * connection again.
   */
  async #retryFailed(): Promise<void> {
    const due = this.#copy.failed.due().slice(0, RETRIES_PER_STEP);
    if (due.length === 0) return;
    await this.#noted;
    await this.#copy.save();
    for (const uid of due) {
      await this.#verify({ first: uid, last: uid, downwards: false, limit: 1 }, true);
    }
  }

  async #verify(scan: Scan, isRetry = false): Promise<UidRange> {
    const listed = await this.#copy.list(scan);
    const { verified } = await this.#copy.download(listed, isRetry);
    await verified;
    return listed;
  }

  /** Waits until everything is stored, without using the mail server. Returns whether more is left to do. */
  async finish(): Promise<boolean> {
    await this.#noted;
    const { onChange } = this.#step;
    const { state, hasChanged } = this.#copy;
    const wasReady = state.ready;
    const isBackfilled = state.backfillTo === 0;
    const hasFinished = this.#endsFirstDownload(state);
    state.ready ||= isBackfilled;
    await this.#copy.save();
    const isNewlyReady = state.ready && !wasReady;
    if (isNewlyReady || (state.ready && isBackfilled && (hasChanged || hasFinished))) onChange();
    return !this.#isWhole(state) || state.auditTo > 0;
  }

  async settled(): Promise<void> {
    await Promise.allSettled([this.#noted]);
  }

  #endsFirstDownload({ backfillTo }: Progress): boolean {
    return backfillTo === 0 && (this.#isNew || this.#wasBackfilling);
  }

  #isWhole({ headUid, backfillTo }: Progress): boolean {
    return backfillTo === 0 && headUid >= this.#window.headUid;
  }

  /** The highest UID still to be processed below this range; 0 at the end. */
  #below({ first }: UidRange): number {
    return first > this.#copy.state.floorUid ? first - 1 : 0;
  }
}

/** Rejects with the first failure, but only after all promises have settled. */
async function allEnded(works: readonly Promise<void>[]): Promise<void> {
  await Promise.allSettled(works);
  await Promise.all(works);
}
