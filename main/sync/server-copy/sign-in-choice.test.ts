import { afterEach, expect, test, vi } from 'vitest';
import '../../../tests/quick-pass-phrases.ts';
import { createMailDoors } from '../../../tests/stand-ins/mail-doors.ts';
import { createSyncComputer, type SyncComputer } from '../../../tests/sync-computer.ts';
import { createSyncService } from '../../../tests/sync-service/sync-service.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

const EMAIL = 'home@mail.ru';
const HOUR = 3_600_000;

afterEach(() => void vi.useRealTimers());

/** Two computers of a person with different passwords for the same mailbox. */
function twoComputers(valid: string) {
  const service = createSyncService();
  const doors = createMailDoors({ [EMAIL]: valid });
  const [first, second] = ['старый', 'новый'].map((password, index) => {
    const account = { id: 'home', provider: 'mailru', email: EMAIL, password, displayName: `Имя ${index}` };
    return createSyncComputer(service, { accounts: [validateAccount(account)] }, doors);
  }) as [SyncComputer, SyncComputer];
  const computers = [first, second];
  return {
    first,
    second,
    doors,
    passwords: () => Promise.all(computers.map(async ({ load }) => (await load()).accounts[0]?.password)),
    trouble: async () => (await Promise.all(computers.map((computer) => computer.trouble()))).flat(),
    async settle() {
      for (let round = 0; round < 3; round += 1) for (const { sync } of computers) await sync();
    },
  };
}

test.each([
  { works: 'старый', ends: ['старый', 'старый'] },
  { works: 'новый', ends: ['новый', 'новый'] },
  { works: 'ни один', ends: ['старый', 'новый'] },
])(
  'of two different passwords for a mailbox, the working one is kept without a question: $works',
  async ({ works, ends }) => {
    const { first, second, doors, passwords, trouble, settle } = twoComputers(works);
    doors.isSilent = true;
    await first.signIn('register');
    await second.signIn();
    await settle();
    expect([await passwords(), await trouble()]).toEqual([['старый', 'новый'], []]);
    doors.isSilent = false;
    await settle();
    expect([await passwords(), await trouble()]).toEqual([ends, []]);
    // Mail servers lock a mailbox after too many wrong passwords.
    expect(doors.refused.length).toBeLessThanOrEqual(2);
  },
);

test('a new password reaches a computer that still has an unsolved conflict', async () => {
  const { first, second, doors, passwords, trouble, settle } = twoComputers('старый');
  const mark = (color: string) => (profile: ProfileDocument) => {
    profile.folderAppearances = { home: { Счета: { color } } };
  };
  await first.mutate(mark('#000000'));
  await first.signIn('register');
  await second.signIn();
  await settle();
  await first.mutate(mark('#000001'));
  await second.mutate(mark('#000002'));
  doors.passwords[EMAIL] = 'новейший';
  await first.mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { password: 'новейший' }));
  await second.mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { displayName: 'Дом' }));
  await settle();
  expect([await passwords(), await trouble()]).toEqual([['новейший', 'новейший'], ['Оформление папок']]);
  expect((await first.load()).accounts[0]?.displayName).toBe('Дом');
});

const change = ({ mutate }: SyncComputer, account: object) =>
  mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, account));

test('a password refused earlier is used again when the provider restores it', async () => {
  const { first, second, doors, passwords, settle } = twoComputers('старый');
  await first.signIn('register');
  await second.signIn();
  await settle();
  expect([await passwords(), doors.refused]).toEqual([['старый', 'старый'], ['новый']]);
  doors.passwords[EMAIL] = 'новый';
  await change(first, { password: 'новый' });
  await change(second, { displayName: 'Дом' });
  await settle();
  expect(doors.refused).toEqual(['новый', 'старый']);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + HOUR });
  await settle();
  expect(await passwords()).toEqual(['новый', 'новый']);
});

test("a working password is never replaced by a newer one that doesn't work", async () => {
  const { first, second, doors, passwords, settle } = twoComputers('старый');
  await first.signIn('register');
  await second.signIn();
  await settle();
  // The provider restores the old password, and only the other computer learns it.
  await change(first, { password: 'вчерашний' });
  await settle();
  expect([await passwords(), doors.refused]).toEqual([
    ['старый', 'старый'],
    ['новый', 'вчерашний'],
  ]);
});
