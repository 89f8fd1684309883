/*
 * Checks how account groups are read from a profile and how saving changes them. The profile is a
 * plain object, and the mutate given to createAccountGroups applies a change to it directly, so a
 * test can inspect the result of a save, or of a refused one, in that same object.
 */
import { expect, test } from 'vitest';
import {
  type AccountGroup,
  accountsInGroup,
  publicAccountGroups,
} from '../../shared/accounts/account-group.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { createAccountGroups } from './account-groups.ts';
import { validateAccount } from './mail-account.ts';

/**
 * Takes one digit from 0 to 9: eleven zeros and the digit fill the last block of twelve.
 */
const uuid = (digit: number) => `00000000-0000-0000-0000-00000000000${digit}`;
const group = (digit: number, parent: number | null, accountIds: string[] = []): AccountGroup => ({
  id: uuid(digit),
  name: `Группа ${digit}`,
  parentId: parent === null ? null : uuid(parent),
  accountIds,
});

/**
 * The input is unknown[] and cast later, so that a test can pass entries the type forbids, such as
 * null.
 */
function profileWith(accountGroups: unknown[]): ProfileDocument {
  const accounts = ['work', 'home'].map((id) =>
    validateAccount({ id, provider: 'mailru', email: `${id}@example.ru`, password: 'secret' }),
  );
  return { accounts, accountGroups: accountGroups as AccountGroup[] };
}

test('damaged and duplicate groups are dropped on reading; a group with a missing or circular parent moves to the top level', () => {
  // The unknown account 'gone' leaves group 1, and the second entry with that id is dropped.
  // Parent 9 doesn't exist, so group 3 moves up. Groups 4 and 5 name each other: 4 moves to the
  // top, which ends the circle, so 5 can stay under it.
  const profile = profileWith([
    group(1, null, ['work', 'gone']),
    group(2, 1, ['home']),
    { ...group(1, null), name: 'Двойник' },
    group(3, 9),
    group(4, 5),
    group(5, 4),
    { ...group(6, null), color: 'red' },
    null,
  ]);
  expect(publicAccountGroups(profile)).toEqual([
    group(1, null, ['work']),
    group(2, 1, ['home']),
    group(3, null),
    group(4, null),
    group(5, 4),
  ]);
  // 'home' belongs to group 2 only, so it's here because a group includes the accounts of its
  // subgroups.
  expect(accountsInGroup(profile, uuid(1)).map((account) => account.id)).toEqual(['work', 'home']);
});

test("a group is created, keeps its badge when edited, and can't be moved into itself", async () => {
  // Only another program version can read the parent of the last group.
  const profile = profileWith([group(1, null), group(2, 1), group(3, 2), group(4, 9)]);
  const { saveAccountGroup } = createAccountGroups({ mutate: async (change) => change(profile) });

  const created = await saveAccountGroup({
    name: ' Дом ',
    parentId: uuid(3),
    accountIds: ['home', 'home'],
    emoji: '🏠',
  });
  expect(created).toMatchObject({ name: 'Дом', accountIds: ['home'], emoji: '🏠' });
  expect(await saveAccountGroup({ ...created, name: 'Дача', emoji: undefined } as never)).toMatchObject({
    emoji: '🏠',
  });
  // A blank emoji differs from undefined in the save before: it removes the badge.
  expect(await saveAccountGroup({ ...created, emoji: ' ' })).not.toHaveProperty('emoji');

  const stored = structuredClone(profile.accountGroups);
  // Group 4 still names its missing parent 9 after three saves of another group.
  expect(stored).toContainEqual(group(4, 9));
  // Group 3 lies under 2 and 2 under 1, so putting 1 under 3 would close a circle.
  await expect(saveAccountGroup({ ...group(1, 3) })).rejects.toThrow('Нельзя вложить группу');
  await expect(saveAccountGroup({ ...group(7, null) })).rejects.toThrow('Группа аккаунтов не найдена.');
  await expect(saveAccountGroup({ ...group(1, null, ['gone']) })).rejects.toThrow(
    'аккаунт для группы не найден',
  );
  expect(profile.accountGroups).toEqual(stored);
});
