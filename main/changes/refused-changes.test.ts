import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { messagePlace } from '../../shared/mail/message.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { type Answer, startScriptedImap } from '../../tests/mail-servers/scripted-imap.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createMailService } from '../mail/service/mail-service.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
type Server = Parameters<typeof testAccount>[1];

function startProgram(server: Server) {
  const account = testAccount(user, server);
  const page = openMailPage(createProfileInMemory({ accounts: [account] }), createMailService());
  return {
    account,
    page,
    /** Waits until no more than this number of changes is pending. A minute passes in every moment. */
    async settle(pending = 0) {
      vi.useFakeTimers({ toFake: ['Date'] });
      while ((await page.status()).pending > pending) {
        await pause(50);
        vi.setSystemTime(Date.now() + 60_000);
        page.queue.serverAnswered(account);
      }
      vi.useRealTimers();
      await page.queue.stop();
      return page.status();
    },
  };
}
type Program = ReturnType<typeof startProgram>;

const accountId = 'anna';
const letter = { accountId, folder: 'INBOX', uidValidity: '1', uid: 1 };
const changes = {
  create: ({ page }: Program) => page.createMailFolder({ accountId, name: 'cur' }),
  rename: ({ page }: Program) => page.renameMailFolder({ accountId, path: 'Work', name: '~Work' }),
  delete: ({ page }: Program) => page.deleteMailFolder({ accountId, path: 'Work' }),
  open: ({ page }: Program) => page.updateMessage({ ...letter, folder: 'Work', read: true }),
  move: ({ page }: Program) => page.moveMessage({ ...letter, destination: 'Work' }),
};

/** Sends a change to a server that gives this answer to its command, `times` in a row, followed by another change. */
async function changeOn(change: keyof typeof changes, command: string, answer: Answer, times = 1) {
  let left = 0;
  await using server = await startScriptedImap({
    'LIST "" ""': '* LIST () "." ""\n$ OK',
    LIST: '* LIST () "." INBOX\n* LIST () "." Work\n$ OK',
    'UID FETCH': '* 1 FETCH (UID 1)\n* 2 FETCH (UID 2)\n$ OK',
    [command]: () => {
      left -= 1;
      return left >= 0 ? answer : '$ OK';
    },
  });
  const program = startProgram(server);
  await program.page.listFolders(accountId);
  left = times;
  await changes[change](program);
  await program.page.updateMessage({ ...letter, uid: 2, starred: true });
  const { failed, error = '' } = await program.settle(times === Infinity && answer !== 'drop' ? 1 : 0);
  const count = (name: string) => server.commands.filter((told) => told.startsWith(name)).length;
  return { failed, error, tries: count(command), later: count('UID STORE 2 +FLAGS.SILENT (\\Flagged)') };
}

test.each([
  ['create', 'CREATE', '$ NO Invalid mailbox name', 'Не удалось создать папку на почтовом сервере.'],
  ['rename', 'RENAME', '$ NO Permission denied', 'Не удалось переименовать папку на почтовом сервере.'],
  ['delete', 'DELETE', '$ BAD Invalid command', 'Не удалось удалить папку на почтовом сервере.'],
  ['open', 'SELECT Work', '$ NO Mailbox does not exist', 'Почтовый сервер отклонил операцию.'],
  ['move', 'UID MOVE', '$ NO Permission denied', 'Письма не удалось переместить'],
  ['move', 'UID MOVE', '$ NO [ALERT] You exceeded your mail quota.', 'в почтовом ящике нет места'],
] as const)(
  '%s: "%s" answered with "%s" is reported and not retried',
  async (change, command, answer, text) => {
    const { error, ...outcome } = await changeOn(change, command, answer);
    expect(outcome).toEqual({ failed: 1, tries: 1, later: 1 });
    expect(error).toContain(text);
  },
);

test.each([
  ['create', 'CREATE', '$ NO [UNAVAILABLE] Try later'],
  ['create', 'CREATE', 'drop'],
  ['move', 'UID MOVE', '$ NO [INUSE] Mailbox is locked'],
  ['move', 'LOGIN', '$ NO [LIMIT] Too many connections'],
  ['move', 'LOGIN', '$ NO Login failed'],
] as const)('%s: "%s" answered with "%s" is retried', async (change, command, answer) => {
  const outcome = await changeOn(change, command, answer);
  expect(outcome).toMatchObject({ failed: 0, later: 1 });
});

test.each([
  ['move', 'UID MOVE', '$ NO [SERVERBUG] Internal error occurred'],
  ['move', 'UID MOVE', '$ NO [INUSE] Mailbox is locked'],
  ['move', 'UID MOVE', 'drop'],
  ['move', 'UID FETCH 1 ', 'drop'],
  ['open', 'SELECT Work', '$ NO [UNAVAILABLE] Try later'],
  ['create', 'CREATE', '$ NO [LIMIT] Too many requests'],
] as const)(
  '%s: "%s" always answered with "%s" holds up later changes only for a while',
  async (change, command, answer) => {
    const outcome = await changeOn(change, command, answer, Infinity);
    // A dropped connection is no answer that could change within days.
    expect(outcome).toMatchObject({ failed: answer === 'drop' ? 1 : 0, later: 1 });
  },
);

test('if a new folder is refused, letters moved into it return with their later changes', async () => {
  await using server = await startDovecot({ users: [user] });
  const source = 'Subject: a\r\nMessage-ID: <1@x>\r\n\r\n';
  await server.addMessages(user.email, 'INBOX', [{ source }]);
  const program = startProgram(server);
  const { page, account } = program;
  await page.listFolders(accountId);
  const [message] = await page.list(account, 'INBOX');
  if (!message) throw new Error('The inbox is empty.');
  await server.stop();
  await page.createMailFolder({ accountId, name: '~Проекты' });
  await page.createMailFolder({ accountId, parentPath: '~Проекты', name: 'Дача' });
  const ref = { accountId, ...messagePlace(message) };
  await page.moveMessage({ ...ref, destination: '~Проекты/Дача', summary: message });
  const [moved] = await page.list(account, '~Проекты/Дача');
  await page.updateMessage({ accountId, ...messagePlace(moved ?? message), starred: true });
  expect(await page.list(account, '~Проекты/Дача')).toMatchObject([{ starred: true }]);

  await server.start();
  expect(await program.settle()).toMatchObject({
    failed: 1,
    error: 'Почтовый сервер отклонил изменение папки.',
  });
  expect((await page.listFolders(accountId)).map(({ path }) => path).join()).not.toContain('Проекты');
  expect(await page.list(account, 'INBOX')).toMatchObject([{ subject: 'a', starred: true }]);
});

test('without an archive folder the letter stays, and the message names the missing folder', async () => {
  await using server = await startDovecot({ users: [user], specialFolders: {} });
  await server.addMessages(user.email, 'INBOX', [{ source: 'Subject: a\r\n\r\n' }]);
  const program = startProgram(server);
  const { page, account } = program;
  await page.listFolders(accountId);
  const [message] = await page.list(account, 'INBOX');
  if (!message) throw new Error('The inbox is empty.');
  await page.batchMessages([{ accountId, ...messagePlace(message), action: 'archive', summary: message }]);
  expect(await program.settle()).toMatchObject({
    failed: 1,
    error: 'Папка «Archive» отсутствует на почтовом сервере',
  });
  expect(await page.list(account, 'INBOX')).toMatchObject([{ subject: 'a' }]);
});
