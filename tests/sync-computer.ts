import type { KeepLetters } from '../main/compose/shared-drafts/bring-home.ts';
import { carryMailbox } from '../main/connected/carried-mailbox.ts';
import { createCloudMail } from '../main/connected/cloud-mail.ts';
import type { MailProvider } from '../main/mail/mail-provider.ts';
import type { ProfileDocument, ProfileStore } from '../main/profile/profile-document.ts';
import { createAccountSync } from '../main/sync/account-sync.ts';
import { createDesktopWorkspace } from '../main/sync/shared-settings/shared-settings.ts';
import type { SyncPublicState } from '../shared/sync/public-state.ts';
import { createProfileInMemory } from './profile-in-memory.ts';
import { createMailDoors } from './stand-ins/mail-doors.ts';
import type { SyncService } from './sync-service/sync-service.ts';

const EMAIL = 'anna@example.org';
export const PASSWORD = 'очень длинный пароль';

type Outside = Pick<ProfileStore, 'load' | 'mutate'> & {
  origin: string;
  fetchImpl: typeof fetch;
  testConnection: MailProvider['testConnection'];
  runEnded?: (state: SyncPublicState) => void;
  keepLetters?: KeepLetters;
};

/** Everything around the user's account, put together as the program does it. */
export function startSyncServices(outside: Outside) {
  const { load, mutate, origin, fetchImpl, testConnection, runEnded = () => {} } = outside;
  const { keepLetters = (_, end) => end() } = outside;
  const settings = createDesktopWorkspace({ load, mutate, origin, fetchImpl, onChange: () => {} });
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
    async refreshConnectedMail({ refreshWorkspace = false } = {}) {
      const isKnown = await cloudMail.refresh().then(
        () => true,
        () => false,
      );
      if (refreshWorkspace) await settings.refresh(true);
      return isKnown;
    },
    carryMailbox,
  });
  return { settings, cloudMail, accountSync };
}

/** One computer of a person with all that a sign-in sets going. */
export function createSyncComputer(
  service: SyncService,
  initial: Partial<ProfileDocument> = {},
  { testConnection } = createMailDoors(),
  /** The profile of a program that has ended. */
  store = createProfileInMemory(initial),
) {
  const told: SyncPublicState[] = [];
  const { load, mutate } = store;
  const { settings, cloudMail, accountSync } = startSyncServices({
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
    cloudMail,
    /** What the page was told after each run. */
    told,
    signIn: (mode: 'login' | 'register' = 'login', email = EMAIL) =>
      operations.syncAuth({ mode, email, password: PASSWORD }),
    /** What "Синхронизировать сейчас" does. */
    async sync() {
      await operations.syncRunAuto();
      await cloudMail.refresh().catch(() => {});
      await settings.refresh(true);
    },
    /** What a choice is offered for, or what failed. */
    async trouble() {
      const { auto } = await publicState();
      const { conflicts = [], settingsConflicts = [], error } = auto ?? {};
      return [...conflicts, ...settingsConflicts, error, settings.error(await load())].filter(Boolean);
    },
  };
}
export type SyncComputer = ReturnType<typeof createSyncComputer>;
