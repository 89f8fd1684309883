import { isDeepStrictEqual } from 'node:util';
import { withoutAbsent } from '../../shared/records.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { AccountSyncContext } from './account-sync-context.ts';
import { carryChanged } from './changed-mailboxes.ts';
import { type Baselines, lostBaselines } from './kept-baselines.ts';
import { isSetBack } from './lineage.ts';
import {
  type AutoSyncPlan,
  type AutoSyncState,
  type Baseline,
  fingerprints,
  mergeLocalAccounts,
  planAutoSync,
  settingsBaseline,
  synced,
} from './planner/account-auto-sync.ts';
import {
  checkRemote,
  createCopyOpening,
  encryptedRemoteVault,
  lineageOf,
  noteSeenCopy,
  type OpenedCopy,
  pauseFirstArchive,
  type ServerCopy,
  sealOf,
} from './server-copy.ts';
import { isExpired, sameSession } from './session-keeper.ts';
import { applySyncSettings, captureSyncSettings } from './settings/sync-settings.ts';
import { copiedSettings, type SyncSettings } from './settings/synced-settings.ts';
import { syncFailure } from './sync-failures.ts';
import type { SyncSession } from './sync-session.ts';
import { type TravellingSettings, type TravelPlan, travellingSettings } from './travelling-settings.ts';

export const AUTO_INTERVAL_MS = 120_000;
const LONGEST_PAUSE_MS = 1_800_000;
const MAX_FAILURES = 6;
/** So often in a row is something planned that is outdated before it is done. */
const MAX_ROUNDS = 3;
/** So often a first run waits until it is known which mailboxes are connected for all devices. */
const PATIENCE = 3;
/** Of copies that never arrive, the last few tell enough. */
const MAX_WRITTEN = 4;

/** What one attempt started from. Nothing of it is stored once any of this has changed. */
type Attempt = { session: SyncSession; auto: AutoSyncState; generation: number };
type Local = { accounts: Record<string, string>; settings: SyncSettings };
/** A server copy of this computer's, and what it agrees with. */
export type WrittenCopy = Omit<Baselines, 'published'> & { seal: string };

type Dependencies = {
  context: AccountSyncContext;
  hasPendingPreview(): boolean;
  settingsChanged(sections: string[]): void;
};

/**
 * Gives the function that compares this computer with the server copy once, and carries over what only one side has
 * changed. When it is `forced` it waits neither for the user's choice nor for the pause after a failure.
 */
export function createSyncAttempt({ context, hasPendingPreview, settingsChanged }: Dependencies) {
  const { load, mutate, request, current, clearSession, counters } = context;
  const { refreshConnectedMail, carryMailbox } = context;
  const copies = createCopyOpening();

  function requireUnchanged({ sync }: ProfileDocument, { session, auto, generation }: Attempt): void {
    const isSame =
      sync !== undefined &&
      sameSession(sync, session) &&
      !isExpired(sync) &&
      counters.autoGeneration === generation &&
      !hasPendingPreview() &&
      (sync.revision ?? 0) === (session.revision ?? 0) &&
      isDeepStrictEqual(sync.auto, auto);
    if (!isSame) throw syncFailure('AUTO_SYNC_INTERRUPTED');
  }

  function requireSameLocal(profile: ProfileDocument, local: Local): void {
    if (!isSameLocal(profile, local)) throw syncFailure('AUTO_SYNC_INTERRUPTED');
  }

  async function attempt(forced: boolean): Promise<void> {
    for (let count = 1; ; count += 1) {
      const session = await current();
      const auto = session.auto;
      if (!session.token) copies.forget();
      if (!session.token || !session.vaultKey || session.legacyCopy || !auto || hasPendingPreview()) return;
      const isPaused = !isPauseOver(Number(auto.retryAt ?? 0), LONGEST_PAUSE_MS);
      if (!forced && (auto.status === 'conflict' || isPaused)) return;
      if (isExpired(session)) return clearSession(session);
      const started: Attempt = { session, auto, generation: counters.autoGeneration };
      try {
        return await reconcile(started);
      } catch (error) {
        if (count === MAX_ROUNDS || !canRepeat(error, started, forced)) return noteFailure(started, error);
      }
    }
  }

  /** Another computer was faster, or the user who waits has changed something meanwhile: it is looked at right away. */
  function canRepeat(error: unknown, { generation }: Attempt, forced: boolean): boolean {
    const isOutdated = forced && errorCode(error) === 'AUTO_SYNC_INTERRUPTED';
    const isCurrent = counters.autoGeneration === generation;
    return isCurrent && (isOutdated || errorCode(error) === 'SYNC_COPY_CHANGED');
  }

  async function reconcile(started: Attempt): Promise<void> {
    const { session, auto } = started;
    const read = checkRemote(await request(session, '/v1/vault'));
    const remote: OpenedCopy =
      read.payload === null
        ? { accounts: [], settings: undefined, lineage: [] }
        : await copies.open(read.payload, session.vaultKey ?? '');
    if (!auto.base && session.managedDataKey && remote.settings && !(await refreshConnectedMail())) {
      // An old copy may hold settings that were deleted since. For connected mailboxes the shared document knows better.
      if ((auto.failures ?? 0) < PATIENCE) throw new UserError('Список подключённых ящиков недоступен.');
    }
    // Another computer may know earlier that a mailbox is no longer connected for all devices: its settings are there now.
    else if (session.managedDataKey && isNewTo(auto.settingsBase, remote)) await refreshConnectedMail();
    const profile = await load();
    requireUnchanged(profile, started);
    const lineage = lineageOf(remote, read);
    // Another computer may have gone on from our copy before we learnt that it had arrived.
    const written = profile.syncCopiesWritten?.findLast(({ seal }) => lineage.includes(seal));
    const isOlder = read.revision < (session.revision ?? 0) || isSetBack(profile.syncCopiesSeen, lineage);
    const known: Baselines = isOlder ? lostBaselines(profile, auto) : (written ?? auto);
    const isFirst = !known.base;
    const isPublished = Boolean(written ?? auto.published);
    const plan = planAutoSync(
      profile.accounts,
      remote.accounts,
      isFirst ? { local: fingerprints(profile.accounts), remote: {} } : known.base,
      isPublished,
    );
    const local: Local = { accounts: plan.localBefore, settings: captureSyncSettings(profile) };
    const travelling = travellingSettings(profile);
    const settings = travelling.plan(local.settings, remote.settings, known.settingsBase, {
      isFirst,
      keepsUnchanged: session.dataGeneration !== undefined && isPublished,
      keptApart: auto.keptApart,
      accounts: plan.remoteAfter,
    });
    const planned: Planned = { started, remote, plan, settings, travelling, local };
    if (plan.conflicts.length > 0 || settings.conflicts.length > 0) return noteConflict(planned);
    // The password is of use only once this computer knows that the service has let the mailbox go.
    const isOpened = plan.pull.some(([address, { password }]) => password && isHeld(profile, address));
    if (isOpened) await refreshConnectedMail();
    const next = await writeServerCopy({ ...planned, read, profile, known });
    await commit({ ...planned, next });
  }

  /** The user is to choose. */
  async function noteConflict({ started, plan, settings, local }: Planned): Promise<void> {
    await mutate((profile) => {
      requireUnchanged(profile, started);
      requireSameLocal(profile, local);
      const { retryAt, failures, error, ...kept } = started.auto;
      setAuto(profile, {
        ...kept,
        status: 'conflict',
        conflicts: plan.conflicts,
        settingsConflicts: settings.conflicts.map((section) => copiedSettings[section].label),
      });
    });
  }

  type Planned = {
    started: Attempt;
    remote: OpenedCopy;
    plan: AutoSyncPlan;
    settings: TravelPlan;
    travelling: TravellingSettings;
    local: Local;
  };
  type NextCopy = {
    revision: number;
    seal: string | undefined;
    settings: SyncSettings | undefined;
    /** Given when this run has written the copy. */
    written?: WrittenCopy;
  };

  async function writeServerCopy(
    planned: Planned & { read: ServerCopy; profile: ProfileDocument; known: Baselines },
  ): Promise<NextCopy> {
    const { started, read, remote, profile, known, plan, settings, local, travelling } = planned;
    const { session } = started;
    const nextSettings = settingsAfterPush(profile, remote, plan, settings, travelling);
    if (plan.needsPush || !isDeepStrictEqual(nextSettings ?? {}, remote.settings ?? {})) {
      const payload = await encryptedRemoteVault(
        plan.remoteAfter,
        nextSettings,
        session.vaultKey ?? '',
        lineageOf(remote, read),
      );
      const written: WrittenCopy = {
        seal: payload.tag,
        base: withoutPulled(
          { local: local.accounts, remote: fingerprints(plan.remoteAfter) },
          known.base,
          plan.pull.map(([address]) => address),
        ),
        settingsBase: withoutPulled(
          travelling.baseline(local.settings, nextSettings),
          known.settingsBase,
          Object.keys({ ...settings.pull, ...settings.joined }).map(travelling.nameOf),
        ),
      };
      // Noted first: the profile may change or the program end before the answer comes, or the answer be lost. Our own
      // copy would then look like somebody else's changes.
      await mutate((now) => {
        requireUnchanged(now, started);
        requireSameLocal(now, local);
        now.syncCopiesWritten = [...(now.syncCopiesWritten ?? []), written].slice(-MAX_WRITTEN);
      });
      const body = { baseRevision: read.revision, payload };
      const { revision } = checkRemote(await request(session, '/v1/vault', { method: 'PUT', body }));
      return { revision, seal: payload.tag, settings: nextSettings, written };
    }
    if (plan.pull.length > 0 || Object.keys({ ...settings.pull, ...settings.joined }).length > 0) {
      const again = checkRemote(await request(session, '/v1/vault'));
      if (again.revision !== read.revision || !isDeepStrictEqual(again.payload, read.payload)) {
        throw new UserError('Серверная копия изменилась.', { code: 'SYNC_COPY_CHANGED' });
      }
    }
    return { revision: read.revision, seal: sealOf(read.payload), settings: nextSettings };
  }

  async function commit(planned: Planned & { next: NextCopy }) {
    const { started, remote, plan, settings, local, next, travelling } = planned;
    const sections = Object.keys({ ...settings.pull, ...settings.joined });
    const joined = Object.keys(settings.joined).map(travelling.nameOf);
    const keptApart = (started.auto.keptApart ?? []).filter((section) => !joined.includes(section));
    const isComplete = await mutate((profile) => {
      requireUnchanged(profile, started);
      if (next.written && !isSameLocal(profile, local)) {
        // What changed here meanwhile waits for the next run. Another computer may go on from our copy before that.
        const { base, settingsBase } = next.written;
        const { lastSynced } = started.auto;
        Object.assign(profile.sync ?? {}, { revision: next.revision });
        setAuto(profile, {
          ...withoutAbsent({ base, settingsBase, lastSynced }),
          keptApart,
          status: 'ready',
          published: true,
        });
        noteSeenCopy(profile, next.seal);
        delete profile.syncCopiesWritten;
        return false;
      }
      requireSameLocal(profile, local);
      const before = profile.accounts;
      profile.accounts = mergeLocalAccounts(before, plan.pull);
      carryChanged(profile, before, carryMailbox);
      pauseFirstArchive(profile, before.length);
      travelling.takeOver(profile, settings.pull, remote.accounts);
      travelling.takeOver(profile, settings.joined, plan.remoteAfter);
      noteSeenCopy(profile, next.seal);
      const lastSynced = new Date().toISOString();
      Object.assign(profile.sync ?? {}, { revision: next.revision, remoteNeedsPull: false, lastSynced });
      const base = { local: fingerprints(profile.accounts), remote: fingerprints(plan.remoteAfter) };
      const settingsBase = travelling.baseline(captureSyncSettings(profile), next.settings);
      setAuto(profile, synced({ ...started.auto, keptApart }, base, lastSynced, settingsBase));
      delete profile.syncCopiesWritten;
      return true;
    });
    if (isComplete && sections.length + plan.pull.length > 0) settingsChanged(sections);
  }

  async function noteFailure(started: Attempt, error: unknown): Promise<void> {
    const isOutdated =
      counters.autoGeneration !== started.generation ||
      errorCode(error) === 'AUTO_SYNC_INTERRUPTED' ||
      !sameSession(await current(), started.session);
    if (isOutdated) return;
    const failures = Math.min((started.auto.failures ?? 0) + 1, MAX_FAILURES);
    const { conflicts, settingsConflicts, ...kept } = started.auto;
    try {
      await mutate((profile) => {
        requireUnchanged(profile, started);
        setAuto(profile, {
          ...kept,
          status: 'error',
          failures,
          retryAt: Date.now() + Math.min(AUTO_INTERVAL_MS * 2 ** (failures - 1), LONGEST_PAUSE_MS),
          error:
            errorCode(error) === 'DECRYPT_FAILED'
              ? 'Не удалось открыть серверную копию с этим паролем.'
              : 'Не удалось синхронизировать аккаунты. Приложение повторит попытку.',
        });
      });
    } catch (failure) {
      if (errorCode(failure) !== 'AUTO_SYNC_INTERRUPTED') throw failure;
    }
  }

  return attempt;
}

function isSameLocal(profile: ProfileDocument, { accounts, settings }: Local): boolean {
  return (
    isDeepStrictEqual(fingerprints(profile.accounts), accounts) &&
    isDeepStrictEqual(captureSyncSettings(profile), settings)
  );
}

/** Whether the sync service signs in to the mailbox, as far as this computer knows. */
function isHeld({ accounts }: ProfileDocument, address: string): boolean {
  return accounts.some(
    ({ email, cloudConnection }) =>
      email.toLowerCase() === address && cloudConnection && cloudConnection.status !== 'disconnected',
  );
}

/** Whether somebody else has changed settings in the copy. */
function isNewTo(known: Baseline | undefined, { settings = {} }: OpenedCopy): boolean {
  const { remote } = settingsBaseline({}, settings);
  return Object.entries(remote).some(([section, hash]) => known?.remote[section] !== hash);
}

/** What is still to be taken over here stays a change of the other side. */
function withoutPulled(
  { local, remote }: Baseline,
  previous: Baseline | undefined,
  pulled: readonly string[],
): Baseline {
  const settled = Object.entries(remote).filter(([name]) => !pulled.includes(name));
  const before = Object.entries(previous?.remote ?? {}).filter(([name]) => pulled.includes(name));
  return { local, remote: Object.fromEntries([...settled, ...before]) };
}

/** The pushed sections take the place of the server's, but entries of accounts that this computer lacks stay. */
function settingsAfterPush(
  profile: ProfileDocument,
  remote: OpenedCopy,
  { remoteAfter }: AutoSyncPlan,
  { push, joined }: TravelPlan,
  travelling: TravellingSettings,
): SyncSettings | undefined {
  if (Object.keys({ ...push, ...joined }).length === 0) return remote.settings;
  const { configuredComposeAccounts } = profile;
  const scratch: ProfileDocument = {
    accounts: structuredClone(remoteAfter),
    ...(configuredComposeAccounts && { configuredComposeAccounts: remoteAfter.map(({ id }) => id) }),
  };
  if (remote.settings) applySyncSettings(scratch, remote.settings, remote.accounts);
  travelling.takeOver(scratch, push, profile.accounts);
  travelling.takeOver(scratch, joined, remoteAfter);
  return captureSyncSettings(scratch);
}

export function setAuto({ sync }: ProfileDocument, state: AutoSyncState): void {
  if (sync) sync.auto = state;
}
