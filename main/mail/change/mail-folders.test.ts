import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import { MAX_SHOWN_FOLDERS } from '../../../shared/mail/folder.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createMailService } from '../service/mail-service.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const service = createMailService();
let server: Dovecot;
let account: PasswordAccount;

beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  account = testAccount(user, server);
  await server.addMessages(user.email, 'Клиенты/Ромашка/Счета', [
    { source: 'Subject: a\r\n\r\n', read: true },
  ]);
  await server.addMessages(user.email, 'Клиенты/Ромашка/Счета', [{ source: 'Subject: b\r\n\r\n' }]);
});
afterAll(() => server.close());

/** Sorted, because the server's order depends on its disk. */
const paths = async () => (await service.listFolders(account)).map(({ path }) => path).sort();

test('folders are listed with their counts, roles and limits', async () => {
  const folders = new Map((await service.listFolders(account)).map((folder) => [folder.path, folder]));
  expect(folders.get('Клиенты/Ромашка/Счета')).toEqual({
    path: 'Клиенты/Ромашка/Счета',
    name: 'Счета',
    specialUse: null,
    delimiter: '/',
    parentPath: 'Клиенты/Ромашка',
    total: 2,
    unread: 1,
    version: expect.objectContaining({ exists: 2, headUid: 2 }),
  });
  expect(folders.get('Спам')).toMatchObject({ specialUse: '\\Junk', protected: true });
  expect(folders.get('INBOX')).toMatchObject({ protected: true, parentPath: '' });
});

test('a folder is created, renamed and moved with its content, and deleted', async () => {
  await service.createMailFolder(account, { name: ' Проекты ' });
  const { path } = await service.createMailFolder(account, { parentPath: 'Проекты', name: 'Дача' });
  expect(path).toBe('Проекты/Дача');
  expect(await service.renameMailFolder(account, { path: 'Проекты', name: 'Дела' })).toEqual({
    previousPath: 'Проекты',
    path: 'Дела',
    renamedPaths: [
      ['Проекты', 'Дела'],
      ['Проекты/Дача', 'Дела/Дача'],
    ],
    delimiter: '/',
  });
  await service.moveMailFolder(account, { path: 'Дела/Дача' });
  expect(await paths()).toEqual(expect.arrayContaining(['Дела', 'Дача']));
  expect((await service.moveMailFolder(account, { path: 'Дача' })).renamedPaths).toEqual([]);
  for (const path of ['Дача', 'Дела']) await service.deleteMailFolder(account, { path });
  expect(await paths()).not.toContain('Дела');
});

describe('an impossible change is refused and changes nothing', () => {
  const top = 'Клиенты';
  test.each([
    {
      message: 'Введите название почтовой папки.',
      change: () => service.createMailFolder(account, { name: ' ' }),
    },
    {
      message: 'Название папки не должно содержать разделитель «/».',
      change: () => service.createMailFolder(account, { name: 'а/б' }),
    },
    {
      message: 'Папка с таким названием уже существует.',
      change: () => service.createMailFolder(account, { name: 'Спам' }),
    },
    {
      message: 'Входящие — служебная папка.',
      change: () => service.createMailFolder(account, { name: 'inbox' }),
    },
    {
      message: 'Папка отсутствует на сервере. Обновите список папок.',
      change: () => service.renameMailFolder(account, { path: 'клиенты', name: 'Другие' }),
    },
    {
      message: 'Служебную папку нельзя переименовать.',
      change: () => service.renameMailFolder(account, { path: 'Спам', name: 'Другой' }),
    },
    {
      message: 'Некорректный путь почтовой папки.',
      change: () => service.renameMailFolder(account, { path: top, name: 'я'.repeat(500) }),
    },
    {
      message: 'Нельзя переместить папку в неё саму или в её вложенную папку.',
      change: () => service.moveMailFolder(account, { path: top, parentPath: 'Клиенты/Ромашка' }),
    },
    {
      message: 'Сначала удалите или переместите вложенные папки.',
      change: () => service.deleteMailFolder(account, { path: 'Клиенты/Ромашка' }),
    },
  ])('$message', async ({ message, change }) => {
    const before = await paths();
    await expect(change()).rejects.toMatchObject({ message });
    expect(await paths()).toEqual(before);
  });
});

describe('a server that keeps every folder below the inbox', () => {
  const script = {
    NAMESPACE: '* NAMESPACE (("INBOX." ".")) NIL (("Общие." "."))\n$ OK',
    CAPABILITY: '* CAPABILITY IMAP4rev1 NAMESPACE\n$ OK',
    LIST: '* LIST () "." INBOX\n* LIST () "." INBOX.Work\n* LIST () "." Shared\n$ OK',
  };

  test('shows them at the top and gets new ones with its prefix', async () => {
    await using scripted = await startScriptedImap(script);
    const there = testAccount(user, scripted);
    const folders = await service.listFolders(there);
    expect(folders.map(({ path, parentPath }) => [path, parentPath])).toEqual([
      ['INBOX', ''],
      ['INBOX.Work', ''],
      ['Shared', ''],
    ]);
    expect(await service.createMailFolder(there, { name: 'New' })).toEqual({ path: 'INBOX.New' });
    expect(scripted.commands).toContain('CREATE INBOX.New');
    await expect(service.deleteMailFolder(there, { path: 'Shared' })).rejects.toMatchObject({
      message: 'Этот сервер не поддерживает изменение папки в данном разделе.',
    });
  });

  test.each([
    { answer: '$ NO [NOPERM] no', failure: { code: 'VALIDATION' } },
    { answer: '$ NO [ALREADYEXISTS] no', failure: { code: 'FOLDER_CONFLICT' } },
    { answer: '$ NO no', failure: { message: expect.stringMatching(/^Не удалось создать папку/) } },
  ])('explains why it refused: $answer', async ({ answer, failure }) => {
    await using scripted = await startScriptedImap({ ...script, CREATE: answer });
    const creation = service.createMailFolder(testAccount(user, scripted), { name: 'New' });
    await expect(creation).rejects.toMatchObject(failure);
  });
});

test('only the first folders of an extremely large mailbox are shown', async () => {
  const lines = Array.from({ length: 40_000 }, (_, index) => `* LIST () "/" Folder${index}`);
  await using scripted = await startScriptedImap({ LIST: `* LIST () "/" INBOX\n${lines.join('\n')}\n$ OK` });
  const there = testAccount(user, scripted);
  const folders = await service.listFolders(there);
  expect([folders.length, folders[0]?.path]).toEqual([MAX_SHOWN_FOLDERS, 'INBOX']);
});

test('an old server is asked for the counts of each folder, and a refusal hides no folder', async () => {
  await using scripted = await startScriptedImap({
    CAPABILITY: '* CAPABILITY IMAP4rev1 XLIST NAMESPACE CONDSTORE\n$ OK',
    NAMESPACE: '$ BAD Unknown command',
    XLIST: '* XLIST (\\Inbox) "|" INBOX\n* XLIST (\\Spam) "|" Bulk\n* XLIST (\\Noselect) "|" Old\n$ OK',
    'STATUS "INBOX" (MESSAGES UNSEEN)': '* STATUS INBOX (MESSAGES 5 UNSEEN 2)\n$ OK',
    STATUS: '$ BAD Unknown item',
  });
  expect(await service.listFolders(testAccount(user, scripted))).toMatchObject([
    { path: 'INBOX', total: 5, unread: 2 },
    { path: 'Bulk', specialUse: '\\Junk', protected: true },
  ]);
});
