import { describe, expect, test } from 'vitest';
import { folderPathFor, type RoleFolder, resolveFolder } from './mail-folder-roles.ts';

const inbox: RoleFolder = { path: 'INBOX', specialUse: '\\Inbox' };
const marked = (path: string, specialUse: string): RoleFolder => ({
  path,
  specialUse,
  specialUseSource: 'extension',
});
const named = (path: string, specialUse: string): RoleFolder => ({
  path,
  specialUse,
  specialUseSource: 'name',
});
const gmail = [inbox, marked('[Gmail]/Вся почта', '\\All'), marked('[Gmail]/Спам', '\\Junk')];

describe('a role is resolved to its folder, also in a queued move', () => {
  test.each<{ what: string; role: string; folders: RoleFolder[]; path: string }>([
    { what: 'the inbox in any letter case', role: 'Inbox', folders: [], path: 'INBOX' },
    {
      what: 'all mail where there is no archive',
      role: 'Archive',
      folders: gmail,
      path: '[Gmail]/Вся почта',
    },
    {
      what: 'marked spam before a folder that is only called so',
      role: 'spam',
      folders: [named('Junk', '\\Junk'), marked('Нежелательное', '\\Junk')],
      path: 'Нежелательное',
    },
    {
      what: 'spam that the server marked in its own way',
      role: 'Junk',
      folders: [named('Junk', '\\Junk'), { path: 'Bulk', flags: new Set(['\\Spam']) }],
      path: 'Bulk',
    },
    {
      what: 'a folder of a stored catalogue',
      role: 'Trash',
      folders: [{ path: 'Bin', specialUse: '\\Trash' }],
      path: 'Bin',
    },
    { what: 'any other folder by its path', role: 'Клиенты', folders: gmail, path: 'Клиенты' },
  ])('$what', async ({ role, folders, path }) => {
    expect(await resolveFolder({ listFolders: async () => folders }, role)).toBe(path);
    expect(folderPathFor(folders, role)).toBe(path);
  });
});

test('a role without a folder is resolved by name or reported as missing', async () => {
  const client = { listFolders: async () => [{ path: 'TRASH' }] };
  expect(await resolveFolder(client, 'Trash')).toBe('TRASH');
  expect(folderPathFor(await client.listFolders(), 'Trash')).toBe('TRASH');
  const missing = 'Папка «Sent» отсутствует на почтовом сервере';
  await expect(resolveFolder(client, 'Sent')).rejects.toMatchObject({
    code: 'FOLDER_MISSING',
    message: missing,
  });
  await expect(resolveFolder(client, 'spam')).rejects.toMatchObject({ code: 'FOLDER_MISSING' });
});
