import { expect, test } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { followAccounts } from './follow-accounts.ts';

const account = (id: string, more = {}) =>
  validateAccount({ id, provider: 'gmail', email: `${id}@gmail.com`, oauth: { clientId: 'c' }, ...more });

test('downloads react to new servers and connections but not to refreshed tokens, even if one of them fails', async () => {
  const link = { id: 'c', ownerId: 'u', status: 'connected', revision: 1 };
  const accounts = [
    account('token'),
    account('name'),
    account('gone'),
    account('linked', { cloudConnection: link }),
  ];
  const heard: string[] = [];
  const store = createProfileInMemory({ accounts });
  const follow = followAccounts({
    wake(id) {
      heard.push(`wake ${id}`);
      throw new Error('broken');
    },
    connectionChanged: (id, managedGmail) => heard.push(`connection ${id} ${managedGmail}`),
    pauseChanged: (paused) => heard.push(`pause ${paused}`),
  });
  async function change(edit: (profile: ProfileDocument) => void) {
    const before = await store.load();
    await store.mutate(edit);
    await follow(before, await store.load());
  }
  await change((profile) => {
    profile.accounts = [
      account('token', { oauth: { clientId: 'c', refreshToken: 'new' } }),
      account('name', { displayName: 'Анна' }),
      account('linked', { cloudConnection: link }),
    ];
  });
  expect(heard.splice(0)).toEqual(['wake name', 'connection gone false']);
  await change((profile) => void Object.assign(profile, { sync: { token: 't', userId: 'u' } }));
  expect(heard.splice(0)).toEqual(['connection linked true']);
  await change((profile) => void Object.assign(profile, { mailArchivePaused: true }));
  await change((profile) => void delete profile.mailArchivePaused);
  expect(heard).toEqual(['pause true', 'pause false']);
});
