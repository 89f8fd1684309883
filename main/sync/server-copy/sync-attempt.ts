import { errorCode, UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { withNext, withWrite } from '../lineage.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { isExpired, sameDataKey } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { noteAgreement } from './copy-record.ts';
import { planRun } from './planned-run.ts';
import { checkRemote, decryptRemoteVault, encryptedRemoteVault, pauseFirstArchive } from './server-copy.ts';

export const AUTO_INTERVAL_MS = 120_000;
const LONGEST_PAUSE_MS = 1_800_000;
const MAX_FAILURES = 6;
const MAX_ROUNDS = 3;

/** The state at the start of a run. The run stores nothing if any of it has changed. */
type RunStart = { session: SyncSession; generation: number };

/** Returns the function that syncs with the server copy once. `forced` ignores the pause after a failure. */
export function createSyncAttempt(context: AccountSyncContext) {
  const { load, mutate, request, current, clearSession } = context;
  const { preview, chooseSignIn, refreshConnectedMail, carryMailbox, settingsChanged } = context;

  const isUnchanged = ({ sync }: ProfileDocument, { session, generation }: RunStart): boolean =>
    sync !== undefined &&
    sameDataKey(sync, session) &&
    !isExpired(sync) &&
    preview.generation() === generation &&
    !preview.current() &&
    (sync.revision ?? 0) === (session.revision ?? 0) &&
    sameJson(sync.auto, session.auto);

  async function attempt(forced: boolean): Promise<void> {
    for (let count = 1; ; count += 1) {
      const session = await current();
      const { token, vaultKey, legacyCopy, auto } = session;
      if (!token || !vaultKey || legacyCopy || !auto || preview.current()) return;
      if (!forced && !isPauseOver(Number(auto.retryAt ?? 0), LONGEST_PAUSE_MS)) return;
      if (isExpired(session)) return clearSession(session);
      const started = { session, generation: preview.generation() };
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
    const remote = await decryptRemoteVault(read.payload, session.vaultKey ?? '');
    if (session.managedDataKey) await refreshConnectedMail();
    const compared = await load();
    if (!isUnchanged(compared, started)) throw syncFailure('AUTO_SYNC_INTERRUPTED');
    const run = await planRun(compared, session, read.revision, remote, chooseSignIn);
    const mutateUnchanged = (change: (profile: ProfileDocument) => void) =>
      mutate((profile) => {
        const isSame = isUnchanged(profile, started) && run.isSameLocal(profile);
        if (!isSame) throw syncFailure('AUTO_SYNC_INTERRUPTED');
        change(profile);
      });

    let { revision } = read;
    let { lineage } = remote;
    if (run.changesCopy) {
      const payload = await encryptedRemoteVault(run.next, session.vaultKey ?? '');
      // Recorded first, so that our own copy isn't mistaken for changes of another computer if the answer is lost.
      await mutateUnchanged((profile) => {
        const next = { seal: payload.tag, ...run.newAgreement(profile, false) };
        profile.syncedCopy = { ...profile.syncedCopy, written: withWrite(profile.syncedCopy?.written, next) };
      });
      const body = { baseRevision: revision, payload };
      ({ revision } = checkRemote(await request(session, '/v1/vault', { method: 'PUT', body })));
      lineage = withNext(lineage, payload.tag);
    } else if (run.changesProfile) {
      const again = checkRemote(await request(session, '/v1/vault'));
      if (!sameJson(again, read))
        throw new UserError('Серверная копия изменилась.', { code: 'SYNC_COPY_CHANGED' });
    }
    // If the profile has changed meanwhile, the next run recognises our copy.
    await mutateUnchanged((profile) => {
      const countBefore = profile.accounts.length;
      run.store(profile, carryMailbox);
      pauseFirstArchive(profile, countBefore);
      noteAgreement(profile, { revision, lineage }, run.newAgreement(profile, true));
      Object.assign(profile.sync?.auto ?? {}, run.questions);
    });
    if (run.changesProfile) settingsChanged(run.sections);
  }

  async function noteFailure(started: RunStart, error: unknown): Promise<void> {
    if (errorCode(error) === 'AUTO_SYNC_INTERRUPTED') return;
    const failures = Math.min((started.session.auto?.failures ?? 0) + 1, MAX_FAILURES);
    await changeIf(mutate, (profile) => {
      if (!profile.sync || !isUnchanged(profile, started)) return false;
      profile.sync.auto = {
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
