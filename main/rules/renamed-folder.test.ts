import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { messagePlace } from '../../shared/mail/message.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import '../../tests/quick-pass-phrases.ts';
import { createSyncComputer } from '../../tests/sync-computer.ts';
import { createSyncService } from '../../tests/sync-service/sync-service.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createMailService } from '../mail/service/mail-service.ts';
import { createRenamedFolders } from './renamed-folder.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const accountId = 'anna';
const missing = { error: 'Папка отсутствует на сервере. Обновите список папок.' };

test.each([
  { what: 'renamed', end: {}, folder: 'Дела' },
  { what: 'deleted', end: missing, folder: 'INBOX' },
  { what: 'given up for another', end: missing, folder: 'INBOX' },
])('letters that move to a folder which another computer has just $what are then in $folder', async (row) => {
  await using server = await startDovecot({ users: [user] });
  const sources = ['a', 'b'].map((subject) => ({ source: `Subject: ${subject}\r\n\r\n` }));
  await server.addMessages(user.email, 'INBOX', sources);
  for (const name of ['Work', 'Other']) await server.createFolder(user.email, name);
  const service = createSyncService();
  const account = testAccount(user, server);
  const rule = {
    id: 'work',
    accountId,
    from: 'boris',
    subject: '',
    action: 'move' as const,
    enabled: true,
  };
  const openComputer = () => {
    const initial = { accounts: [account], mailRules: [{ ...rule, destination: 'Work' }] };
    const computer = createSyncComputer(service, initial);
    const syncSettings = computer.operations.syncRunAuto;
    const renamedFolder = createRenamedFolders({ load: computer.load, syncSettings });
    return {
      ...computer,
      page: openMailPage(computer.store, createMailService(), { renamedFolder }),
    };
  };
  const [here, there] = [openComputer(), openComputer()];
  await there.signIn('register');
  await here.signIn();
  await here.page.listFolders(accountId);
  const letters = await here.page.list(account, 'INBOX');

  await there.page.listFolders(accountId);
  if (row.what === 'renamed') await there.page.renameMailFolder({ accountId, path: 'Work', name: 'Дела' });
  else {
    const mailRules = row.what === 'deleted' ? [] : [{ ...rule, destination: 'Other' }];
    await there.mutate((profile) => void Object.assign(profile, { mailRules }));
    await there.page.deleteMailFolder({ accountId, path: 'Work' });
  }
  while ((await there.page.status()).pending > 0) await pause(20);
  await there.sync();

  for (const letter of letters) {
    const { uid, ...place } = messagePlace(letter);
    const move = { ...place, uids: [uid], action: 'move' as const, destination: 'Work' };
    const { promise: end, resolve } = Promise.withResolvers();
    await here.page.notificationMail.batchMessages(account, move, resolve, new Map([[uid, letter]]));
    expect(await end).toMatchObject(row.end);
  }
  expect(await here.page.list(account, row.folder)).toHaveLength(2);
});
