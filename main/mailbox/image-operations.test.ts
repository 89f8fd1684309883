/*
 * Checks when an external picture of a message may be loaded. Each test starts the operations on a
 * profile in memory, with a loader that returns the address as text, so a non-null result shows
 * which address was requested. The profile, the record of recently shown messages and a hook that
 * runs during loading are handed out together with the operations, so a test can change the state
 * between or even within calls.
 */
import { expect, test } from 'vitest';
import type { FormattedMessage, MailDocumentNode } from '../../shared/mail/document.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { createImageOperations } from './image-operations.ts';
import { createRecentImages } from './recent-images.ts';

const account = validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
const ownerId = 'u';
const connectionId = '00000000-0000-4000-8000-000000000001';
/**
 * A mailbox connected through the sync service. Its owner is the user of `sync` below, which the
 * policy test depends on.
 */
const shared = validateAccount({
  id: 's',
  provider: 'gmail',
  email: 'anna@gmail.com',
  oauth: { clientId: 'c' },
  cloudConnection: { id: connectionId, ownerId, status: 'connected', revision: 1 },
});
const allow = { mode: 'allow' as const, senders: [], domains: [] };
const sync = { email: 'a@b.ru', userId: ownerId, token: 't' };
const url = 'https://shop.ru/1.png';
const sender = 'news@shop.ru';

function start(profile: Partial<ProfileDocument> = {}, hasConflict = false) {
  const store = createProfileInMemory({ accounts: [account, shared], sync, ...profile });
  const recentImageMessages = createRecentImages();
  // The loader calls this through the object, so a test can replace the function after the
  // operations were created.
  const loading = { meanwhile: async () => {} };
  const operations = createImageOperations({
    ...store,
    recentImageMessages,
    accountsChanged: () => {},
    hasSharedSettingsConflict: () => hasConflict,
    async loadImage(address) {
      await loading.meanwhile();
      return `data:${address}`;
    },
  });
  return { store, recentImageMessages, loading, ...operations };
}
const message = (uid: number, document: MailDocumentNode[]) =>
  ({ accountId: 'a', folder: 'INBOX', uid, uidValidity: '1', document }) as unknown as FormattedMessage;
const picture = (remoteImage: string): MailDocumentNode => ({ remoteImage, alt: '' });

test("the account's policy decides about a picture, even if it changes during loading", async () => {
  const { store, loading, setExternalImagePreferences, loadExternalMailImage } = start();
  // The fragment is dropped before loading, as the expected result below is the address without
  // `#top`.
  const image = () => loadExternalMailImage({ accountId: 'a', sender, url: `${url}#top` });
  expect(await image()).toBeNull();
  // The domain is written with a capital letter and still matches the sender's address.
  await setExternalImagePreferences({ accountId: 'a', mode: 'trusted', senders: [], domains: ['Shop.ru'] });
  expect(await image()).toBe(`data:${url}`);
  // Removes account a while its picture is loading. The picture was allowed when the request
  // began, but the policy is checked again afterwards and the result is dropped.
  loading.meanwhile = () => store.mutate((profile) => void profile.accounts.shift());
  expect(await image()).toBeNull();
});

test('the policy of a connected mailbox applies only while its user is signed in and the devices agree', async () => {
  const image = async (session: ProfileDocument['sync'], hasConflict = false) => {
    // The stored policy allows all pictures, so each null below comes from the one condition
    // changed in that call: no signed-in user, a locked data key, or a settings conflict.
    const profile = {
      externalImagePreferences: { s: allow },
      syncProfileOwner: ownerId,
      sync: session ?? {},
    };
    return start(profile, hasConflict).loadExternalMailImage({ accountId: 's', sender, url });
  };
  expect(await image(sync)).toBe(`data:${url}`);
  expect(await image({})).toBeNull();
  expect(await image({ ...sync, dataKeyLocked: true })).toBeNull();
  expect(await image(sync, true)).toBeNull();
});

test('a picture policy changed by another device is not overwritten', async () => {
  const { setExternalImagePreferences, getExternalImagePreferences } = start();
  const base = { mode: 'block' as const, senders: [], domains: [] };
  await setExternalImagePreferences({ accountId: 'a', ...allow, base });
  // The first save matched the initial policy, which blocks pictures. This one still names that
  // policy as its base although `allow` is stored by now, so it is refused and the stored policy
  // stays.
  const late = setExternalImagePreferences({ accountId: 'a', ...allow, mode: 'trusted', base });
  await expect(late).rejects.toThrow('Настройки картинок изменились на другом устройстве.');
  expect(await getExternalImagePreferences('a')).toEqual(allow);
});

test('allowing the pictures of one message loads only its own first eight', async () => {
  const { recentImageMessages, loadExternalMailImage } = start();
  const addresses = Array.from({ length: 9 }, (_, index) => `https://shop.ru/${index}.png`);
  // The pictures lie inside a `div`, so the record has to search nested nodes as well.
  const nested = { tag: 'div', children: addresses.map(picture) };
  recentImageMessages.record(message(1, ['text', nested]));
  // The reference has a methodEpoch that the recorded message lacks, and the two still match.
  // `allowed` can override single fields of the reference.
  const load = (address: string, allowed = {}) =>
    loadExternalMailImage({
      accountId: 'a',
      sender,
      url: address,
      allowForMessage: {
        accountId: 'a',
        folder: 'INBOX',
        uid: 1,
        uidValidity: '1',
        methodEpoch: 3,
        ...allowed,
      },
    });
  const loaded = await Promise.all(addresses.map((address) => load(address)));
  // Nine addresses are recorded in order, numbered 0 to 8, and only the last is refused.
  expect(loaded.map(Boolean)).toEqual([...Array(8).fill(true), false]);
  // The same address is refused when the reference names another account than the message was
  // recorded for.
  expect(await load('https://shop.ru/0.png', { accountId: 's' })).toBeNull();

  // Records 24 more messages. Message 1 is forgotten by then, so the permission for its pictures
  // no longer works.
  for (let uid = 2; uid <= 25; uid += 1) recentImageMessages.record(message(uid, [picture(url)]));
  expect(await load('https://shop.ru/0.png')).toBeNull();
});
