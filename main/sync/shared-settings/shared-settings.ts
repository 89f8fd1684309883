import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { mailboxAppearances } from '../../settings/mailbox-appearances.ts';
import { createOneRun } from '../one-run.ts';
import { sameDataKey } from '../session/session-keeper.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { SharedSettingsConflict } from '../settings/settings-conflict.ts';
import { isSharedAlike } from '../settings/stored-settings.ts';
import { createDocumentClient, DocumentRequestError } from './document-client.ts';
import { createMailboxSettings } from './mailbox-settings.ts';
import type { Resolution } from './merge-plan.ts';
import { canShareSettings, createSettingsRun } from './settings-run.ts';

const REFRESH_INTERVAL_MS = 30_000;

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  origin: string;
  fetchImpl: typeof fetch;
  onChange(): void;
};

/** How the last run ended. */
type Outcome = { session: SyncSession; failure: unknown };

export function createSharedSettings(dependencies: Dependencies) {
  const { load, mutate, origin, fetchImpl, onChange } = dependencies;
  const syncSettings = createSettingsRun({
    load,
    mutate,
    client: createDocumentClient({ load, origin, fetchImpl }),
  });
  const runs = createOneRun(runOnce);
  let nextRefresh = 0;
  let outcome: Outcome | undefined;
  let chosen: Resolution | undefined;

  async function runOnce(isForced: boolean): Promise<void> {
    const resolution = chosen;
    chosen = undefined;
    const profile = await load();
    const { sync } = profile;
    if (!sync || !canShareSettings(profile)) return;
    const isRecent = !isPauseOver(nextRefresh, REFRESH_INTERVAL_MS);
    if (!isForced && isRecent && outcome && sameDataKey(outcome.session, sync)) return;
    try {
      const result = await syncSettings(sync, resolution);
      if (result !== 'interrupted') note(sync, result.conflict, result.changesProfile);
    } catch (error) {
      if (sameDataKey((await load()).sync, sync)) note(sync, error, false);
    } finally {
      nextRefresh = Date.now() + REFRESH_INTERVAL_MS;
    }
  }

  function note(session: SyncSession, failure: unknown, changedProfile: boolean): void {
    const previous = outcome;
    outcome = { session, failure };
    const isNews =
      errorText(previous) !== errorText(outcome) ||
      questionIn(previous)?.fingerprint !== questionIn(outcome)?.fingerprint;
    if (changedProfile || isNews) onChange();
  }

  const refresh = (isForced?: boolean) => runs.run(isForced).catch(() => {});
  const outcomeFor = (profile: ProfileDocument) =>
    canShareSettings(profile) && sameDataKey(outcome?.session, profile.sync) ? outcome : undefined;

  return {
    refresh,

    error: (profile: ProfileDocument) => errorText(outcomeFor(profile)),
    conflict: (profile: ProfileDocument) => questionIn(outcomeFor(profile)) !== undefined,
    asked: (profile: ProfileDocument) => questionIn(outcomeFor(profile))?.settings ?? [],
    mailboxAppearance: mailboxAppearances,

    localChanged(before: ProfileDocument, after: ProfileDocument): void {
      if (!canShareSettings(after) || !sameJson(before.workspaceSync, after.workspaceSync)) return;
      const isNewSession = !canShareSettings(before) || !sameDataKey(before.sync, after.sync);
      if (isNewSession || !isSharedAlike(before, after)) void refresh(true);
    },

    operations: {
      ...createMailboxSettings({
        load,
        mutate,
        onChange,
        carry: () => runs.pending() ?? refresh(true),
        conflictText: (profile) => questionIn(outcomeFor(profile))?.message,
      }),

      async resolveWorkspaceConflict(side: unknown): Promise<void> {
        if (side !== 'windows' && side !== 'browser') throw new UserError('Выберите версию настроек почты.');
        const { fingerprint } = questionIn(outcome) ?? {};
        await runs.pending();
        const now = questionIn(outcomeFor(await load()));
        if (runs.pending() || !fingerprint || now?.fingerprint !== fingerprint)
          throw new UserError(STALE_CHOICE);
        chosen = { side, fingerprint };
        await runs.run(true);
        const settled = outcomeFor(await load());
        if (settled && settled.failure === undefined) return;
        throw new UserError(errorText(settled) ?? STALE_CHOICE, { cause: settled?.failure });
      },
    },
  };
}

const STALE_CHOICE = 'Настройки почты изменились. Проверьте актуальные данные и повторите действие.';

/** Returns the conflict that the user can resolve by choosing a side. */
const questionIn = ({ failure }: Partial<Outcome> = {}) =>
  failure instanceof SharedSettingsConflict && failure.fingerprint ? failure : undefined;

/** Older services have no shared settings (404), and an ended session (401) is reported elsewhere. */
function errorText({ failure }: Partial<Outcome> = {}): string | undefined {
  if (failure === undefined) return undefined;
  if (failure instanceof SharedSettingsConflict) return failure.message;
  if (failure instanceof DocumentRequestError && [401, 404].includes(failure.status)) return undefined;
  return 'Не удалось синхронизировать настройки почты между Windows и браузером.';
}
