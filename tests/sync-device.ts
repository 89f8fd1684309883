import { validateAccount } from '../main/accounts/mail-account.ts';
import type { ProfileDocument } from '../main/profile/profile-document.ts';
import { createSharedSettings } from '../main/sync/shared-settings/shared-settings.ts';
import { createProfileInMemory } from './profile-in-memory.ts';
import type { SyncService } from './sync-service/sync-service.ts';

/** The ids of the person's two mailboxes at the service. */
const MAILBOXES = [1, 2].map((number) => `00000000-0000-4000-8000-00000000000${number}`);
const VAULT_KEY = Buffer.alloc(32, 7).toString('base64url');

/** One of a person's computers, with both connected mailboxes under its own ids, and a local mailbox. */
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
    /** Changes the profile as the program does, so that listeners are notified. */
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
    return createSharedSettings({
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
