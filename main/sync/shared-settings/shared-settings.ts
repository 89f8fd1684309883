import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/json-document.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { mailboxAppearances } from '../../settings/mailbox-appearances.ts';
import { sameDataKey } from '../session-keeper.ts';
import { SharedSettingsConflict } from '../settings/settings-conflict.ts';
import { settingsInDocument } from '../settings/synced-settings.ts';
import type { SyncSession } from '../sync-session.ts';
import { createDocumentClient, DocumentRequestError } from './document-client.ts';
import { createMailboxSettings } from './mailbox-settings.ts';
import type { Resolution } from './merge-plan.ts';
import { canShareSettings, createSettingsRun } from './settings-run.ts';

const REFRESH_INTERVAL_MS = 30_000;
/** A change of any of these is one for the other devices. */
const SHARED_KEYS = ['accounts' as const, ...Object.values(settingsInDocument).flatMap(({ keys }) => keys)];

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  origin: string;
  fetchImpl: typeof fetch;
  /** Settings that the page shows have changed. */
  onChange(): void;
};

/** How the last run of one session ended. */
type Outcome = {
  session: SyncSession;
  error: string | undefined;
  conflict: SharedSettingsConflict | undefined;
};

/** Keeps the settings that all devices of a user share the same everywhere. */
export function createDesktopWorkspace(dependencies: Dependencies) {
  const { load, mutate, origin, fetchImpl, onChange } = dependencies;
  const syncSettings = createSettingsRun({
    load,
    mutate,
    client: createDocumentClient({ load, origin, fetchImpl }),
  });
  let active: Promise<void> | undefined;
  let isAskedAgain = false;
  let nextRefresh = 0;
  let outcome: Outcome | undefined;

  async function runAndNote(session: SyncSession, resolution?: Resolution): Promise<void> {
    try {
      const result = await syncSettings(session, resolution);
      if (result === 'interrupted') {
        if (resolution) throw staleChoice();
        return;
      }
      note(session, result.conflict, result.changesProfile);
      if (resolution && result.conflict) throw result.conflict;
    } catch (error) {
      const isCurrent = sameDataKey((await load()).sync, session);
      if (isCurrent) note(session, error, false);
      if (resolution) throw new UserError((isCurrent && outcome?.error) || STALE_CHOICE, { cause: error });
    } finally {
      nextRefresh = Date.now() + REFRESH_INTERVAL_MS;
    }
  }

  function note(session: SyncSession, failure: unknown, changedProfile: boolean): void {
    const previous = outcome;
    const conflict = failure instanceof SharedSettingsConflict && failure.canResolve ? failure : undefined;
    outcome = { session, error: errorText(failure), conflict };
    const { error, conflict: known } = previous ?? {};
    const isNews = error !== outcome.error || known?.fingerprint !== conflict?.fingerprint;
    if (changedProfile || isNews) onChange();
  }

  /** However often it is asked for again while a step is under way, one more run follows. */
  function track(step: Promise<void>): Promise<void> {
    active = step
      .catch(() => {})
      .then(() => {
        active = undefined;
        if (!isAskedAgain) return;
        isAskedAgain = false;
        void refresh(true);
      });
    return active;
  }

  function refresh(isForced = false): Promise<void> {
    if (active) {
      isAskedAgain ||= isForced;
      return active;
    }
    return track(refreshOnce(isForced));
  }

  async function refreshOnce(isForced: boolean): Promise<void> {
    const profile = await load();
    const { sync } = profile;
    if (!sync || !canShareSettings(profile)) return;
    const isRecent = !isPauseOver(nextRefresh, REFRESH_INTERVAL_MS);
    const isFresh = outcome !== undefined && sameDataKey(outcome.session, sync) && isRecent;
    if (isForced || !isFresh) await runAndNote(sync);
  }

  const outcomeFor = (profile: ProfileDocument) =>
    canShareSettings(profile) && sameDataKey(outcome?.session, profile.sync) ? outcome : undefined;

  return {
    refresh,

    /** What the page is told about the last run. */
    error: (profile: ProfileDocument) => outcomeFor(profile)?.error,
    conflict: (profile: ProfileDocument) => outcomeFor(profile)?.conflict !== undefined,
    asked: (profile: ProfileDocument) => outcomeFor(profile)?.conflict?.settings ?? [],
    mailboxAppearance: mailboxAppearances,

    /** After every change of the profile. */
    localChanged(before: ProfileDocument, after: ProfileDocument): void {
      if (!canShareSettings(after) || !sameJson(before.workspaceSync, after.workspaceSync)) return;
      const isNewSession = !canShareSettings(before) || !sameDataKey(before.sync, after.sync);
      if (isNewSession || SHARED_KEYS.some((key) => !sameJson(before[key], after[key]))) void refresh(true);
    },

    operations: {
      ...createMailboxSettings({
        load,
        mutate,
        onChange,
        async carry() {
          await (active ?? refresh(true));
          await active;
        },
        conflictText: (profile) => (outcomeFor(profile)?.conflict ? outcomeFor(profile)?.error : undefined),
      }),

      async resolveWorkspaceConflict(side: unknown): Promise<void> {
        if (side !== 'windows' && side !== 'browser') throw new UserError('Выберите версию настроек почты.');
        const seen = outcome;
        await active;
        const profile = await load();
        const { sync } = profile;
        const isSame =
          !active &&
          seen?.conflict &&
          outcome?.conflict?.fingerprint === seen.conflict.fingerprint &&
          sameDataKey(seen.session, sync);
        if (!isSame || !sync || !canShareSettings(profile)) throw staleChoice();
        const resolving = runAndNote(sync, { side, fingerprint: seen.conflict?.fingerprint ?? '' });
        void track(resolving);
        await resolving;
      },
    },
  };
}

const STALE_CHOICE = 'Настройки почты изменились. Проверьте актуальные данные и повторите действие.';
const staleChoice = () => new UserError(STALE_CHOICE);

/** An older service has no shared settings (404), and an ended session (401) is told elsewhere. */
function errorText(failure: unknown): string | undefined {
  if (failure === undefined) return undefined;
  if (failure instanceof SharedSettingsConflict) return failure.message;
  if (failure instanceof DocumentRequestError && [401, 404].includes(failure.status)) return undefined;
  return 'Не удалось синхронизировать настройки почты между Windows и браузером.';
}
