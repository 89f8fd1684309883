import { expect, test } from 'vitest';
import { startCyrus } from '../../tests/mail-servers/cyrus.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createDirectMail } from './direct-mail.ts';
import { createImapClient } from './imap/imap-client.ts';
import { SERVER_PATIENCE } from './mail-connection.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };

test('mail on another server than Dovecot is listed, read, marked, moved and filed in folders', async () => {
  await using server = await startCyrus({ users: [user] });
  const account = testAccount(user, server);
  const mail = createDirectMail();
  const auth = { user: user.email, pass: user.password };
  const client = createImapClient(
    { host: server.host, port: server.port, auth, ...SERVER_PATIENCE },
    'custom',
  );
  await client.connect();
  for (const subject of ['Смета', 'Отпуск']) {
    // This server makes an X of every character that was left unencoded.
    const encoded = `=?utf-8?b?${Buffer.from(subject).toString('base64')}?=`;
    const head = `From: boris@velmora.test\r\nSubject: ${encoded}\r\nContent-Type: text/plain; charset=utf-8`;
    const letter = `${head}\r\n\r\nТекст`;
    await client.append('INBOX', Buffer.from(letter), []);
  }
  await client.logout();
  const inFolder = async (folder: string) => {
    const { messages } = await mail.listMessages(account, { folder, stable: true });
    return messages.map(({ subject, preview, read, starred }) => ({ subject, preview, read, starred }));
  };

  expect(await inFolder('INBOX')).toEqual([
    { subject: 'Отпуск', preview: 'Текст', read: false, starred: false },
    { subject: 'Смета', preview: 'Текст', read: false, starred: false },
  ]);
  expect(await mail.readMessage(account, { folder: 'INBOX', uid: 1 })).toMatchObject({
    text: 'Текст',
    read: true,
  });
  await mail.updateFlags(account, { folder: 'INBOX', uid: 1, starred: true });
  expect((await inFolder('INBOX'))[1]).toMatchObject({ read: true, starred: true });

  expect(await mail.createMailFolder(account, { name: 'Клиенты' })).toEqual({ path: 'Клиенты' });
  expect(await mail.createMailFolder(account, { parentPath: 'Клиенты', name: 'Музей' })).toEqual({
    path: 'Клиенты/Музей',
  });
  await mail.moveMessage(account, { folder: 'INBOX', uid: 1, destination: 'Клиенты/Музей' });
  await mail.renameMailFolder(account, { path: 'Клиенты', name: 'Заказчики' });
  expect(await inFolder('Заказчики/Музей')).toMatchObject([{ subject: 'Смета' }]);

  await mail.moveMessage(account, { folder: 'INBOX', uid: 2, destination: 'trash' });
  expect([await inFolder('INBOX'), await inFolder('trash')]).toMatchObject([[], [{ subject: 'Отпуск' }]]);
  await mail.deleteMailFolder(account, { path: 'Заказчики/Музей' });
  const folders = await mail.listFolders(account);
  expect(Object.fromEntries(folders.map(({ path, specialUse }) => [path, specialUse]))).toEqual({
    INBOX: '\\Inbox',
    Archive: '\\Archive',
    Drafts: '\\Drafts',
    Sent: '\\Sent',
    Spam: '\\Junk',
    Trash: '\\Trash',
    Заказчики: null,
  });
});
