import { errorCode, UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { withWrite } from '../lineage.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { isExpired, sameSession } from '../session/session-keeper.ts';
import { labelOf, sectionOf } from '../settings/synced-settings.ts';
import { type AutoSyncState, fingerprints } from './account-auto-sync.ts';
import { noteAgreement } from './baselines.ts';
import { agreedBy, isSameLocal, type PlannedRun, planRun, type RunStart } from './planned-run.ts';
import {
  checkRemote,
  createCopyOpening,
  encryptedRemoteVault,
  isOneOf,
  lineageOf,
  type OpenedCopy,
  pauseFirstArchive,
  type ServerCopy,
  sealOf,
} from './server-copy.ts';
import { takeAccounts } from './taken-accounts.ts';

export const AUTO_INTERVAL_MS = 120_000;
const LONGEST_PAUSE_MS = 1_800_000;
const MAX_FAILURES = 6;
const MAX_ROUNDS = 3;
/** The number of runs that wait for the list of connected mailboxes. */
const PATIENCE = 3;

type NextCopy = { revision: number; seal: string | undefined };

/** Returns the function that syncs with the server copy once. `forced` ignores the pause after a failure. */
export function createSyncAttempt(context: AccountSyncContext) {
  const { load, mutate, request, current, clearSession } = context;
  const { preview, chooseSignIn, refreshConnectedMail, carryMailbox, settingsChanged } = context;
  const copies = createCopyOpening();
  let runsWithoutAnswer = 0;

  const isUnchanged = ({ sync }: ProfileDocument, { session, auto, generation }: RunStart): boolean =>
    sync !== undefined &&
    sameSession(sync, session) &&
    !isExpired(sync) &&
    preview.generation() === generation &&
    !preview.current() &&
    (sync.revision ?? 0) === (session.revision ?? 0) &&
    sameJson(sync.auto, auto);

  const mutateUnchanged = (run: PlannedRun, change: (profile: ProfileDocument) => void) =>
    mutate((profile) => {
      const isSame = isUnchanged(profile, run.started) && isSameLocal(profile, run);
      if (!isSame) throw syncFailure('AUTO_SYNC_INTERRUPTED');
      change(profile);
    });

  async function attempt(forced: boolean): Promise<void> {
    for (let count = 1; ; count += 1) {
      const session = await current();
      const auto = session.auto;
      if (!session.token) copies.forget();
      if (!session.token || !session.vaultKey || session.legacyCopy || !auto || preview.current()) return;
      if (!forced && !isPauseOver(Number(auto.retryAt ?? 0), LONGEST_PAUSE_MS)) return;
      if (isExpired(session)) return clearSession(session);
      const started: RunStart = { session, auto, generation: preview.generation() };
      try {
        return await reconcile(started);
      } catch (error) {
        if (count === MAX_ROUNDS || !isOutdated(error, started)) return noteFailure(started, error);
      }
    }
  }

  /** Returns whether to retry at once, because another computer or the user was faster. */
  const isOutdated = (error: unknown, { generation }: RunStart): boolean =>
    preview.generation() === generation &&
    ['AUTO_SYNC_INTERRUPTED', 'SYNC_COPY_CHANGED'].includes(errorCode(error) ?? '');

  async function reconcile(started: RunStart): Promise<void> {
    const { session } = started;
    const read = checkRemote(await request(session, '/v1/vault'));
    const remote: OpenedCopy =
      read.payload === null
        ? { accounts: [], unread: [], settings: undefined, lineage: [] }
        : await copies.open(read.payload, session.vaultKey ?? '');
    if (!(await knowsConnections(started, read))) return;
    const profile = await load();
    if (!isUnchanged(profile, started)) throw syncFailure('AUTO_SYNC_INTERRUPTED');
    // Unreadable accounts count as unchanged.
    remote.accounts.push(...profile.accounts.filter((account) => isOneOf(remote.unread, account)));
    const run = await planRun(profile, started, read, remote, chooseSignIn);
    await commit(run, await writeServerCopy(run));
  }

  /** Waits a few runs for the list of connected mailboxes, whose settings a new copy may no longer contain. */
  async function knowsConnections({ session }: RunStart, { payload }: ServerCopy): Promise<boolean> {
    if (!session.managedDataKey || (await refreshConnectedMail())) {
      runsWithoutAnswer = 0;
      return true;
    }
    const isNew = payload !== null && sealOf(payload) !== (await load()).syncCopiesSeen?.at(-1);
    runsWithoutAnswer += 1;
    return !isNew || runsWithoutAnswer > PATIENCE;
  }

  /** Sends this computer's changes, if there are any, and returns the resulting server copy. */
  async function writeServerCopy(run: PlannedRun): Promise<NextCopy> {
    const { read, remote, accounts, nextSettings } = run;
    const isSame =
      sameJson(fingerprints(accounts.remoteAfter), fingerprints(remote.accounts)) &&
      sameJson(nextSettings ?? {}, remote.settings ?? {});
    if (!isSame) return push(run);
    if (accounts.pull.length > 0 || run.settings.isPulled) {
      const again = checkRemote(await request(run.started.session, '/v1/vault'));
      if (again.revision !== read.revision || !sameJson(again.payload, read.payload)) {
        throw new UserError('Серверная копия изменилась.', { code: 'SYNC_COPY_CHANGED' });
      }
    }
    return { revision: read.revision, seal: sealOf(read.payload) };
  }

  async function push(run: PlannedRun): Promise<NextCopy> {
    const { read, remote, accounts, nextSettings: settings } = run;
    const { session } = run.started;
    const lineage = lineageOf(remote, read);
    const next = { accounts: accounts.remoteAfter, unread: remote.unread, settings, lineage };
    const payload = await encryptedRemoteVault(next, session.vaultKey ?? '');
    const agreed = agreedBy(run, run.profile, { awaited: true });
    // Recorded first, so that our own copy isn't mistaken for changes of another computer if the answer is lost.
    await mutateUnchanged(run, (profile) => {
      profile.syncCopiesWritten = withWrite(profile.syncCopiesWritten, { seal: payload.tag, ...agreed });
    });
    const body = { baseRevision: read.revision, payload };
    const { revision } = checkRemote(await request(session, '/v1/vault', { method: 'PUT', body }));
    return { revision, seal: payload.tag };
  }

  /** Stores the result. If the profile has changed meanwhile, the next run recognises our copy. */
  async function commit(run: PlannedRun, next: NextCopy): Promise<void> {
    await mutateUnchanged(run, (profile) => {
      takeOver(profile, run);
      const agreed = agreedBy(run, profile, { awaited: false });
      noteAgreement(profile, next, { ...agreed, published: true });
      Object.assign(profile.sync?.auto ?? {}, questions(run));
    });
    const sections = [...new Set(run.settings.pull.map(([address]) => sectionOf(address)))];
    if (run.settings.isPulled || run.accounts.pull.length > 0) settingsChanged(sections);
  }

  function takeOver(profile: ProfileDocument, { accounts, settings, travelling }: PlannedRun): void {
    const countBefore = profile.accounts.length;
    takeAccounts(profile, accounts.pull, carryMailbox);
    pauseFirstArchive(profile, countBefore);
    travelling.store(profile, settings.pull);
  }

  async function noteFailure(started: RunStart, error: unknown): Promise<void> {
    if (errorCode(error) === 'AUTO_SYNC_INTERRUPTED') return;
    const failures = Math.min((started.auto.failures ?? 0) + 1, MAX_FAILURES);
    const { conflicts, settingsConflicts, ...kept } = started.auto;
    await changeIf(mutate, (profile) => {
      if (!profile.sync || !isUnchanged(profile, started)) return false;
      profile.sync.auto = {
        ...kept,
        status: 'error',
        failures,
        retryAt: Date.now() + Math.min(AUTO_INTERVAL_MS * 2 ** (failures - 1), LONGEST_PAUSE_MS),
        error:
          errorCode(error) === 'DECRYPT_FAILED'
            ? 'Не удалось открыть серверную копию с этим паролем.'
            : 'Не удалось синхронизировать аккаунты. Приложение повторит попытку.',
      };
      return true;
    });
  }

  return attempt;
}

/** Returns the open questions for the user. Everything else is synced. */
function questions({ accounts, settings }: PlannedRun): Partial<AutoSyncState> {
  const { conflicts } = accounts;
  const open = settings.open.filter((address) => !address.startsWith('mailboxes\n'));
  const settingsConflicts = [...new Set(open.map(labelOf))];
  if (conflicts.length + settingsConflicts.length === 0) return {};
  return { status: 'conflict', conflicts, settingsConflicts };
}
