import { validateAccount } from '../main/accounts/mail-account.ts';
import type { ProfileDocument } from '../main/profile/profile-document.ts';
import { createDesktopWorkspace } from '../main/sync/shared-settings/shared-settings.ts';
import { createProfileInMemory } from './profile-in-memory.ts';
import type { SyncService } from './sync-service/sync-service.ts';

/** Two mailboxes that the service has for the person; their ids there. */
export const MAILBOXES = [1, 2].map((number) => `00000000-0000-4000-8000-00000000000${number}`);
const VAULT_KEY = Buffer.alloc(32, 7).toString('base64url');

/** One computer of a person: both connected mailboxes, each under an id of this computer, and a mailbox of its own. */
export function createSyncDevice(service: SyncService, name: string, more: Partial<ProfileDocument> = {}) {
  const email = 'anna@example.org';
  const user = service.findUser(email) ?? service.addUser({ email, credential: 'x' });
  const { token } = service.openSession(user, name);
  const connected = MAILBOXES.map((id, index) =>
    validateAccount({
      id: `${name}-${index + 1}`,
      provider: 'custom',
      email: `box${index + 1}@example.org`,
      cloudConnection: { id, ownerId: user.id, status: 'connected', revision: 1 },
    }),
  );
  const own = validateAccount({
    id: `${name}-own`,
    provider: 'mailru',
    email: `${name}@mail.ru`,
    password: 'x',
  });
  const store = createProfileInMemory({
    accounts: [...connected, own],
    sync: {
      email,
      token,
      userId: user.id,
      vaultKey: VAULT_KEY,
      credentialVersion: 2,
      serverUrl: service.origin,
    },
    ...more,
  });
  const device = {
    ...store,
    store,
    changes: 0,
    settings: start(),
    /** Changes the profile as the program does: whoever follows it learns of the change. */
    async edit(change: (profile: ProfileDocument) => void) {
      const before = await store.load();
      await store.mutate(change);
      device.settings.localChanged(before, await store.load());
    },
    restart() {
      device.settings = start();
    },
  };
  function start() {
    return createDesktopWorkspace({
      load: store.load,
      mutate: store.mutate,
      origin: service.origin,
      fetchImpl: service.fetch,
      onChange: () => {
        device.changes += 1;
      },
    });
  }
  return device;
}
export type SyncDevice = ReturnType<typeof createSyncDevice>;
