import { describe, expect, test } from 'vitest';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { applyFolderChanges, planFolderChange } from './folder-changes.ts';
import type { FolderInputs, FolderOperation } from './mail-mutation.ts';

function folder(path: string, more: Partial<MailFolder> = {}): MailFolder {
  const cut = path.lastIndexOf('/');
  const parentPath = cut < 0 ? '' : path.slice(0, cut);
  return { path, name: path.slice(cut + 1), specialUse: null, delimiter: '/', parentPath, ...more };
}

const mailbox = [
  folder('INBOX', { protected: true }),
  folder('Корзина', { specialUse: '\\Trash' }),
  folder('Работа'),
  folder('Работа/Счета'),
  folder('Работа/Счета/2025'),
  folder('Архив'),
  folder('Общая'),
  folder('Общая/Отправленные', { specialUse: '\\Sent' }),
  folder('Закрытая', { canCreateChild: false }),
];

function change<Operation extends FolderOperation>(
  folders: MailFolder[],
  operation: Operation,
  input: FolderInputs[Operation],
): string[] {
  const plan = planFolderChange(folders, operation, input);
  const once = applyFolderChanges(folders, [plan]);
  expect(applyFolderChanges(once, [plan])).toEqual(once);
  return once.map(({ path }) => path);
}

describe('a planned folder change', () => {
  test('moves the subfolders of a renamed folder along', () => {
    const plan = planFolderChange(mailbox, 'renameMailFolder', { path: 'Работа', name: ' Дела ' });
    expect(plan.renamedPaths).toEqual([
      ['Работа', 'Дела'],
      ['Работа/Счета', 'Дела/Счета'],
      ['Работа/Счета/2025', 'Дела/Счета/2025'],
    ]);
    const renamed = applyFolderChanges(mailbox, [plan]);
    expect(renamed.map(({ path }) => path)).not.toContain('Работа');
    expect(renamed).toContainEqual(folder('Дела', { selectable: true }));
    expect(renamed).toContainEqual(folder('Дела/Счета/2025'));
  });

  test('creates, moves or deletes a folder', () => {
    expect(change(mailbox, 'createMailFolder', { name: 'Новая' })).toContain('Новая');
    const moved = change(mailbox, 'moveMailFolder', { path: 'Работа/Счета', parentPath: 'Архив' });
    expect(moved).toContain('Архив/Счета/2025');
    expect(moved).not.toContain('Работа/Счета');
    expect(change(mailbox, 'moveMailFolder', { path: 'Работа/Счета' })).toContain('Счета');
    expect(change(mailbox, 'deleteMailFolder', { path: 'Архив' })).not.toContain('Архив');
  });

  test("creates top-level folders in the server's namespace", () => {
    const dotted = [
      folder('INBOX', { delimiter: '.' }),
      folder('INBOX.Sent', { delimiter: '.', name: 'Sent' }),
      folder('INBOX.Дела', { delimiter: '.', name: 'Дела' }),
    ];
    expect(change(dotted, 'createMailFolder', { name: 'Проекты' })).toContain('INBOX.Проекты');
    expect(change(dotted, 'renameMailFolder', { path: 'INBOX.Дела', name: 'Счета' })).toContain(
      'INBOX.Счета',
    );
  });

  test('without a new path changes nothing', () => {
    expect(
      planFolderChange(mailbox, 'renameMailFolder', { path: 'Архив', name: 'Архив' }).renamedPaths,
    ).toEqual([]);
    expect(
      planFolderChange(mailbox, 'moveMailFolder', { path: 'Работа/Счета', parentPath: 'Работа' })
        .renamedPaths,
    ).toEqual([]);
  });

  test.each<[FolderOperation, Partial<FolderInputs['createMailFolder'] & { path: string }>, string]>([
    ['renameMailFolder', { path: 'Нет', name: 'Да' }, 'Папка отсутствует. Обновите список папок.'],
    ['renameMailFolder', { path: 'inbox', name: 'Да' }, 'Служебную папку нельзя изменить.'],
    ['deleteMailFolder', { path: 'Корзина' }, 'Служебную папку нельзя изменить.'],
    ['deleteMailFolder', { path: 'Работа' }, 'Сначала удалите или переместите вложенные папки.'],
    ['renameMailFolder', { path: 'Общая', name: 'Да' }, 'В этой папке находятся служебные папки.'],
    [
      'createMailFolder',
      { parentPath: 'Закрытая', name: 'Да' },
      'В этой папке нельзя создавать вложенные папки.',
    ],
    [
      'moveMailFolder',
      { path: 'Работа', parentPath: 'Работа/Счета' },
      'Нельзя переместить папку в неё саму или в её вложенную папку.',
    ],
    ['createMailFolder', { name: 'Да/Нет' }, 'Название папки не должно содержать разделитель «/».'],
    ['createMailFolder', { name: 'Inbox' }, 'Папка с таким названием уже существует.'],
    ['createMailFolder', { name: ' ' }, 'Некорректный путь почтовой папки.'],
    [
      'renameMailFolder',
      { path: 'Работа/Счета', name: 'я'.repeat(505) },
      'Некорректный путь почтовой папки.',
    ],
  ])('%s with %o is refused', (operation, input, message) => {
    expect(() => planFolderChange(mailbox, operation, input as never)).toThrow(message);
  });
});
