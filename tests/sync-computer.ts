import type { KeepLetters } from '../main/compose/shared-drafts/keep-letters.ts';
import { carryMailbox } from '../main/connected/carried-mailbox.ts';
import { createCloudMail } from '../main/connected/cloud-mail.ts';
import type { MailAccess } from '../main/mail/access/mail-access.ts';
import type { ProfileDocument, ProfileStore } from '../main/profile/profile-document.ts';
import { createAccountSync } from '../main/sync/account-sync.ts';
import { createSharedMailRules } from '../main/sync/shared-rules/shared-mail-rules.ts';
import { createSharedSettings } from '../main/sync/shared-settings/shared-settings.ts';
import type { SyncPublicState } from '../shared/sync/public-state.ts';
import { createProfileInMemory } from './profile-in-memory.ts';
import { createMailDoors } from './stand-ins/mail-doors.ts';
import type { SyncService } from './sync-service/sync-service.ts';

const EMAIL = 'anna@example.org';
export const PASSWORD = 'очень длинный пароль';

type Outside = Pick<ProfileStore, 'load' | 'mutate'> & {
  origin: string;
  fetchImpl: typeof fetch;
  testConnection: MailAccess['testConnection'];
  runEnded?: (state: SyncPublicState) => void;
  keepLetters?: KeepLetters;
};

/** Starts all services around the user's account, connected as in the program. */
export function startSyncServices(outside: Outside) {
  const { load, mutate, origin, fetchImpl, testConnection, runEnded = () => {} } = outside;
  const { keepLetters = (_, end) => end() } = outside;
  const settings = createSharedSettings({ load, mutate, origin, fetchImpl, onChange: () => {} });
  const rules = createSharedMailRules({
    ...{ load, mutate, origin, fetchImpl },
    syncCopy: () => accountSync.syncMailboxChanges(),
  });
  const cloudMail = createCloudMail({
    keepLetters,
    load,
    mutate,
    fetchImpl,
    syncOrigin: origin,
    accountsChanged: () => {},
    openExternal: async () => {},
    testConnection,
    invalidateSession: (session) => accountSync.clearSession(session),
  });
  const accountSync = createAccountSync({
    load,
    mutate,
    fetchImpl,
    syncOrigin: origin,
    openExternal: async () => {},
    testConnection,
    dialogs: { open: async () => [], save: async () => undefined },
    runEnded,
    settingsChanged() {},
    async refreshConnectedMail({ refreshSharedSettings = false } = {}) {
      await cloudMail.refresh().catch(() => {});
      if (refreshSharedSettings) await settings.refresh(true);
    },
    carryMailbox,
  });
  return { settings, rules, cloudMail, accountSync };
}

/** One of a person's computers, with everything that starts after signing in. */
export function createSyncComputer(
  service: SyncService,
  initial: Partial<ProfileDocument> = {},
  { testConnection } = createMailDoors(),
  /** The profile left by an earlier run of the program. */
  store = createProfileInMemory(initial),
) {
  const told: SyncPublicState[] = [];
  const { load, mutate } = store;
  const { settings, rules, cloudMail, accountSync } = startSyncServices({
    load,
    mutate,
    origin: service.origin,
    fetchImpl: service.fetch,
    testConnection,
    runEnded: (state) => void told.push(state),
  });
  const { operations, publicState, syncMailboxChanges } = accountSync;
  return {
    store,
    load,
    mutate,
    operations,
    publicState,
    syncMailboxChanges,
    settings,
    rules,
    cloudMail,
    /** The states that the page received after each run. */
    told,
    signIn: (mode: 'login' | 'register' = 'login', email = EMAIL) =>
      operations.syncAuth({ mode, email, password: PASSWORD }),
    /** Does the same as the button "Синхронизировать сейчас". */
    async sync() {
      await operations.syncRunAuto();
      await cloudMail.refresh().catch(() => {});
      await settings.refresh(true);
    },
    /** Returns the settings about which the user is asked, or the error. */
    async trouble() {
      const { auto } = await publicState();
      const { conflicts = [], settingsConflicts = [], error } = auto ?? {};
      return [...conflicts, ...settingsConflicts, error, settings.error(await load())].filter(Boolean);
    },
  };
}
export type SyncComputer = ReturnType<typeof createSyncComputer>;
