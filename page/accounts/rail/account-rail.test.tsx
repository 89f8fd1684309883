import type { ComponentProps } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import type { SaveAccountGroupInput } from '../../../shared/accounts/operations.ts';
import { collectGroupAccountIds, groupChain } from '../../model/account-groups.ts';
import { openProgram } from '../../testing/open-program.tsx';
import { initialStateSnapshot } from '../../workspace/workspace-state.ts';
import { AccountGroupDialog } from '../account-group-dialog.tsx';
import { AccountRailNavigation } from './account-rail-navigation.tsx';

const account = (id: string): PublicMailAccount => ({
  id,
  provider: 'custom',
  email: `${id}@example.test`,
  displayName: '',
});
const group = (id: string, parentId: string | null, accountIds: string[] = []): AccountGroup => ({
  id,
  name: id,
  parentId,
  accountIds,
});
const accounts = ['anna', 'studio', 'bills'].map(account);
const groups = [
  group('Работа', null, ['anna']),
  group('Выставки', 'Работа', ['anna', 'studio', 'removed']),
  group('Осень', 'Выставки'),
];
const button = (name: string) => page.getByRole('button', { name, exact: true });

function rail(props: Partial<ComponentProps<typeof AccountRailNavigation>>) {
  return (
    <AccountRailNavigation
      accounts={accounts}
      accountId={undefined}
      groupId={undefined}
      groups={groups}
      colors={['#5b73d8']}
      unreadCounts={{ anna: 1200, studio: 34, removed: 5 }}
      unreadMode="count"
      favoriteAccountIds={undefined}
      onFavoriteChange={undefined}
      onOpenAccount={() => {}}
      onOpenGroup={() => {}}
      onEditGroup={() => {}}
      onEditAccount={undefined}
      onCopyEmail={undefined}
      onCreateGroup={() => {}}
      onAddAccount={() => {}}
      {...props}
    />
  );
}

test('broken and circular groups cause no endless loop', () => {
  const circle = [group('a', 'b', ['anna']), group('b', 'a', ['bills']), group('c', 'gone')];
  const byId = new Map(circle.map((one) => [one.id, one]));
  expect(collectGroupAccountIds(circle, 'a')).toEqual(new Set(['anna', 'bills']));
  expect(groupChain('a', byId).map(({ id }) => id)).toEqual(['b', 'a']);
  expect(groupChain('c', byId).map(({ id }) => id)).toEqual(['c']);
});

test('a group counts each account in it once, and opening a nested group shows it', async () => {
  localStorage.setItem('velmora-rail-groups-collapsed', 'false');
  const onOpenAccount = vi.fn();
  const { rerender } = await render(rail({ onOpenAccount }));
  await expect.element(button('Работа')).toHaveAccessibleDescription(/^Непрочитанных писем 1\s234$/);
  await button('Открыть аккаунт studio@example.test в группе «Выставки»').click();
  expect(onOpenAccount).toHaveBeenCalledWith('studio');

  await button('Свернуть группу «Работа»').click();
  await expect.element(button('Выставки')).not.toBeInTheDocument();
  await rerender(rail({ groupId: 'Осень' }));
  await expect.element(button('Осень')).toHaveAttribute('aria-current', 'true');
});

test('a favourite can be added and removed by keyboard without losing the focus', async () => {
  await render(rail({ groups: [] }));
  await expect.element(page.getByText('Нет избранных')).toBeVisible();
  (button('studio@example.test').element() as HTMLElement).focus();
  await userEvent.keyboard('{Shift>}{F10}{/Shift}{Enter}');
  expect(localStorage.getItem('velmora-rail-favorite-accounts')).toBe('["studio"]');

  const favorites = page.getByRole('region', { name: 'Избранные аккаунты' });
  (favorites.getByRole('button').element() as HTMLElement).focus();
  await userEvent.keyboard('{Shift>}{F10}{/Shift}{Enter}');
  await expect.element(page.getByText('Нет избранных')).toBeVisible();
  await expect.element(favorites.getByRole('heading')).toHaveFocus();
});

test('a group can be moved into any group outside it, and a refusal keeps the entered data', async () => {
  const onSave = vi.fn().mockRejectedValueOnce(new Error('Родительская группа не найдена.'));
  const onClose = vi.fn();
  await render(
    <AccountGroupDialog
      group={groups[1]}
      groups={[...groups, group('Личное', null)]}
      accounts={accounts}
      onSave={onSave}
      onClose={onClose}
    />,
  );
  const parent = page.getByLabelText('Родительская группа');
  const offered = [...parent.element().querySelectorAll('option')].map(({ label }) => label);
  expect(offered).toEqual(['Без родительской группы', 'Работа', 'Личное']);
  await parent.selectOptions('Личное');
  await page.getByLabelText('bills@example.test').click();
  await button('Сохранить').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Родительская группа не найдена.');
  await expect.element(parent).toHaveValue('Личное');
  expect(onSave).toHaveBeenCalledWith({
    id: 'Выставки',
    name: 'Выставки',
    emoji: '',
    color: '',
    parentId: 'Личное',
    accountIds: ['anna', 'studio', 'bills'],
  });
});

test('editing a group keeps members and position changed by another device meanwhile', async () => {
  localStorage.setItem('velmora-rail-groups-collapsed', 'false');
  const here = group('Выставки', null, ['anna', 'bills']);
  let stored: AccountGroup = here;
  const saveAccountGroup = vi.fn(
    async (input: SaveAccountGroupInput) => ({ ...stored, ...input }) as AccountGroup,
  );
  await openProgram([], {
    getState: async () => ({
      ...initialStateSnapshot,
      accounts,
      accountGroups: [stored, group('Работа', null)],
    }),
    saveAccountGroup,
  });
  (button('Выставки').element() as HTMLElement).focus();
  await userEvent.keyboard('{Shift>}{F10}{/Shift}{Enter}');
  stored = { ...here, parentId: 'Работа', accountIds: ['studio', 'anna', 'bills'], emoji: '🎨' };
  await page.getByLabelText('Название группы').fill('Музей');
  await page.getByRole('checkbox', { name: 'bills@example.test' }).click();
  await button('Сохранить').click();
  await expect
    .poll(() => saveAccountGroup.mock.lastCall)
    .toEqual([{ id: 'Выставки', name: 'Музей', parentId: 'Работа', accountIds: ['anna', 'studio'] }]);
});
