import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { lost, refused } from '../../tests/stand-ins/plays.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { createAddressBookSync } from './address-book-sync.ts';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
let service: SyncService;
let syncOwner: string;

beforeEach(() => {
  service = createSyncService();
  syncOwner = service.addUser({ email: 'anna@example.org', credential: 'x'.repeat(43) }).id;
});
afterEach(() => expect(service.malformed).toEqual([]));

/** A signed-in computer with the shared key. */
function device(more: object = {}) {
  const { token } = service.openSession(service.user('anna@example.org'));
  const sync = {
    serverUrl: service.origin,
    token,
    userId: syncOwner,
    credentialVersion: 2 as const,
    vaultKey: 'A'.repeat(43),
    ...more,
  };
  const { load } = createProfileInMemory({ sync });
  return createAddressBookSync({
    load,
    origin: service.origin,
    fetchImpl: service.fetch,
    onChange: () => {},
  });
}
const contact = (number: number) => ({
  id: id(number),
  name: `Человек ${number}`,
  email: `p${number}@example.org`,
});
const save = (number: number) =>
  ({ kind: 'save-contact', syncOwner, contact: contact(number), base: null }) as const;
const names = async (book: ReturnType<typeof device>) =>
  (await book.getAddressBook({ syncOwner })).contacts.map(({ name }) => name);

test('people added by two devices at the same time are all saved', async () => {
  const [first, second] = [device(), device()];
  await Promise.all([1, 2, 3].map((number) => (number % 2 ? first : second).mutateAddressBook(save(number))));
  expect((await names(first)).sort()).toEqual(['Человек 1', 'Человек 2', 'Человек 3']);
});

test('a change whose answer was lost can be repeated without a duplicate', async () => {
  const book = device();
  service.next('PUT /v1/workspace', lost);
  await expect(book.mutateAddressBook(save(1))).rejects.toMatchObject({ code: 'ADDRESS_BOOK_UNAVAILABLE' });
  await book.mutateAddressBook(save(1));
  expect(await names(book)).toEqual(['Человек 1']);
});

test('an address book that others keep changing reports a conflict', async () => {
  const book = device();
  service.always('PUT /v1/workspace', refused(409, { error: 'conflict' }));
  await expect(book.mutateAddressBook(save(1))).rejects.toMatchObject({ code: 'ADDRESS_BOOK_CONFLICT' });
});

test.each([
  { sync: { userId: 'other' }, code: 'ADDRESS_BOOK_OWNER_CHANGED' },
  { sync: { dataKeyLocked: true }, code: 'ADDRESS_BOOK_LOCKED' },
  { sync: { credentialVersion: 1 }, code: 'ADDRESS_BOOK_UNAVAILABLE' },
  { sync: { vaultKey: `B${'A'.repeat(42)}` }, code: 'ADDRESS_BOOK_UNAVAILABLE' },
])("a session with $sync doesn't open the address book: $code", async ({ sync, code }) => {
  await device().mutateAddressBook(save(1));
  await expect(device(sync).getAddressBook({ syncOwner })).rejects.toMatchObject({ code });
});
