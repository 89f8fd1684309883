import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { FolderAppearanceDialog } from './folder-appearance-dialog.tsx';
import { FolderCounts } from './folder-counts.tsx';
import type { FolderActions } from './folder-menu.ts';
import { FolderTree } from './folder-tree.tsx';

const folder = (path: string, fields: Partial<MailFolder> = {}): MailFolder => ({
  path,
  name: path.split('/').at(-1) ?? path,
  specialUse: null,
  delimiter: '/',
  ...fields,
});
const folders = [folder('INBOX'), folder('Проекты'), folder('Проекты/Музей'), folder('Счета')];
const actions: FolderActions = {
  onCreate() {},
  onEditAppearance() {},
  onRename() {},
  onDelete() {},
  onMove: async () => {},
  onChooseMove() {},
  onRules() {},
};
const button = (name: string) => page.getByRole('button', { name, exact: true });

async function renderTree(own: Partial<FolderActions>, selectedPath?: string) {
  const onOpen = vi.fn();
  await render(
    <FolderTree
      folders={folders}
      appearances={{}}
      selectedPath={selectedPath}
      onOpen={onOpen}
      actions={{ ...actions, ...own }}
      messageDropBindings={undefined}
    />,
  );
  return onOpen;
}

test('a folder can be dragged into another one, and a refused move is explained', async () => {
  const onMove = vi.fn<FolderActions['onMove']>(async () => {});
  await renderTree({ onMove });
  await button('Свернуть папку «Проекты»').click();
  await button('Счета').dropTo(button('Проекты'));
  await expect.element(button('Музей')).toBeVisible();
  expect(onMove).toHaveBeenLastCalledWith(folders[3], 'Проекты');

  onMove.mockRejectedValueOnce(new Error('Папка с таким названием уже существует.'));
  await button('Музей').dropTo(page.getByText('Папки аккаунта'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Папка с таким названием уже существует.');
  expect(onMove).toHaveBeenLastCalledWith(folders[2], undefined);

  await button('Проекты').dropTo(button('Музей'));
  expect(onMove).toHaveBeenCalledTimes(2);
});

test("reloaded folders don't move while one of them is being pressed", async () => {
  const tree = (shown: MailFolder[]) => (
    <FolderTree
      folders={shown}
      appearances={{}}
      selectedPath={undefined}
      onOpen={() => {}}
      actions={actions}
      messageDropBindings={undefined}
    />
  );
  const { rerender } = await render(tree(folders));
  const names = () => [...document.querySelectorAll('.folder-entry')].map(({ textContent }) => textContent);
  const [inbox, ...others] = names();
  const press = (type: string) =>
    button('Счета')
      .element()
      .dispatchEvent(new PointerEvent(type, { bubbles: true }));

  press('pointerdown');
  await rerender(tree([folder('Счета'), ...folders.slice(0, 3)]));
  expect(names()).toEqual([inbox, ...others]);
  press('click');
  await expect.poll(names).toEqual([inbox, 'Счета', 'Проекты', 'Музей']);
});

test('the menu of a folder offers only possible actions', async () => {
  const onChooseMove = vi.fn();
  await renderTree({ onChooseMove });
  const openMenu = async (name: string) => {
    (button(name).element() as HTMLElement).focus();
    await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  };
  const offered = () =>
    page
      .getByRole('menuitem')
      .elements()
      .map(({ textContent }) => textContent);
  await openMenu('INBOX');
  await expect.poll(offered).toEqual(['Оформление папки', 'Правила', 'Создать подпапку']);
  await userEvent.keyboard('{Escape}');
  await openMenu('Музей');
  await expect
    .poll(offered)
    .toEqual([
      'Оформление папки',
      'Правила',
      'Создать подпапку',
      'Переименовать папку',
      'Переместить папку',
      'Удалить папку',
    ]);
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Enter}');
  expect(onChooseMove).toHaveBeenCalledWith(folders[2], [
    { label: 'Корень аккаунта' },
    { path: 'INBOX', label: 'INBOX' },
    { path: 'Счета', label: 'Счета' },
  ]);
});

test('of three thousand folders only visible ones are drawn, and all can be reached by keyboard', async () => {
  const parents = Array.from({ length: 30 }, (_, index) => folder(`П${index}`));
  const many = parents.flatMap((parent) => [
    parent,
    ...Array.from({ length: 99 }, (_, index) => folder(`${parent.path}/${index}`)),
  ]);
  await page.viewport(400, 600);
  const { container } = await render(
    <nav style={{ height: 500, overflow: 'auto' }}>
      <FolderTree
        folders={many}
        appearances={{}}
        selectedPath="П29/50"
        onOpen={() => {}}
        actions={actions}
        messageDropBindings={undefined}
      />
    </nav>,
  );
  const list = container.firstElementChild as HTMLElement;
  const entries = () => [...container.querySelectorAll<HTMLElement>('.folder-entry')];
  await expect.element(button('П0')).toBeVisible();
  expect(entries().length).toBeLessThan(200);
  // The open folder must be reachable at once, and the list must not move while the others are drawn.
  const current = container.querySelector<HTMLElement>('[aria-current=page]');
  const { scrollHeight } = list;
  current?.focus();
  await expect.element(button('49')).toBeVisible();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(document.activeElement?.getAttribute('title')).toBe('П29/49');
  for (let step = 0; step < 40; step += 1) await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(document.activeElement?.getAttribute('title')).toBe('П29/9');
  expect(Math.abs(list.scrollHeight - scrollHeight)).toBeLessThan(5);
  await expectAccessible();
});

test('counts are shortened on screen, complete for screen readers, and hidden if invalid', async () => {
  await render(<FolderCounts total={12_480} unread={3} />);
  await expect.element(page.getByText('12,5 тыс./3')).toBeVisible();
  await expect.element(page.getByText('Всего писем 12 480, Непрочитанных 3')).toBeInTheDocument();
  const { container } = await render(<FolderCounts total={-1} unread={2.5} />);
  expect(container.textContent).toBe('');
});

test('a folder badge changed on another device can be loaded and edited again', async () => {
  const conflict = 'Оформление папки изменилось на другом устройстве. Загрузите сохранённую версию.';
  const onSave = vi.fn().mockRejectedValueOnce(new Error(conflict)).mockResolvedValue(undefined);
  await render(
    <FolderAppearanceDialog
      folderPath="Проекты"
      appearance={{ emoji: '🗂️' }}
      inheritedAppearance={{}}
      onSave={onSave}
      onReload={async () => ({ appearance: { emoji: '🏛️', color: '#111111' }, inheritedAppearance: {} })}
      onClose={() => {}}
    />,
  );
  const emoji = page.getByRole('textbox', { name: 'Эмодзи' });
  await expect.element(button('Сохранить')).toBeDisabled();
  await emoji.fill('🎄');
  await button('Сохранить').click();
  await button('Загрузить сохранённое оформление').click();
  await expect.element(emoji).toHaveValue('🏛️');
  await emoji.fill('🎄');
  await button('Сохранить').click();
  await expect
    .poll(() => onSave.mock.lastCall)
    .toEqual([
      { emoji: '🎄', color: '#111111' },
      { emoji: '🏛️', color: '#111111' },
    ]);
});
