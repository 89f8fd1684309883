import { readFile } from 'node:fs/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import { withClient } from '../service/mail-connection.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { listThread, readAttachments, readMessage } from './mail-read.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();
let server: Dovecot;
let account: ReturnType<typeof testAccount>;

const sample = (name: string) => readFile(new URL(`../../../tests/letters/${name}.eml`, import.meta.url));
const letter = (id: string, references: string[] = [], day = 1) =>
  `From: boris@velmora.test\r\nSubject: ${id}\r\nDate: ${day} Sep 2026 10:00:00 +0000\r\nMessage-ID: <${id}@x>\r\n` +
  `References: ${references.map((reference) => `<${reference}@x>`).join('\r\n ')}\r\n\r\nТекст\r\n`;

beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  account = testAccount(user, server);
  await server.addMessages(user.email, 'INBOX', [
    { source: await sample('nested') },
    { source: await sample('hostile') },
  ]);
});
afterAll(() => server.close());

test('a letter is shown with its picture and attachments, and marked as read only on request', async () => {
  const unread = await readMessage(context, account, { folder: 'INBOX', uid: 1, markRead: false });
  expect(unread).toMatchObject({
    subject: 'Письмо',
    text: 'Добрый день! Договор во вложении.\n',
    preview: 'Добрый день! Договор во вложении. ',
    read: false,
    hasAttachments: true,
    document: [{ tag: 'p', children: ['Добрый день!', { alt: 'Лого' }] }],
    attachments: [
      { index: 0, filename: 'logo.png', contentType: 'image/png', size: 68 },
      { index: 1, filename: 'contract.pdf', contentType: 'application/pdf', size: 8 },
    ],
  });
  expect(JSON.stringify(unread.document)).toContain('data:image/png;base64,iVBORw0KGgo');
  expect((await readMessage(context, account, { folder: 'inbox', uid: 1 })).read).toBe(true);
  const again = await readMessage(context, account, { folder: 'INBOX', uid: 1, markRead: false });
  expect(again.read).toBe(true);
});

test('no active content of a hostile letter reaches the page', async () => {
  const message = await readMessage(context, account, { folder: 'INBOX', uid: 2, markRead: false });
  expect(message).not.toHaveProperty('html');
  expect(message.document?.filter((node) => node !== '\n')).toEqual([
    {
      tag: 'p',
      children: ['Ваш счёт'],
      attributes: { style: 'background:url(https://evil.example.com/e.png)' },
    },
    'Скидка',
  ]);
});

test("control characters hidden in a letter's encoding don't prevent an answer", async () => {
  const encoded = (text: string) => `=?utf-8?B?${Buffer.from(text).toString('base64')}?=`;
  const source = `From: ${encoded('Форма\nсайта')} <form@velmora.test>
Subject: ${encoded('Заявка\r\nс сайта\n')}
Content-Transfer-Encoding: quoted-printable

Да=00ша`.replaceAll('\n', '\r\n');
  await server.addMessages(user.email, 'Заявки', [{ source }]);
  expect(await readMessage(context, account, { folder: 'Заявки', uid: 1 })).toMatchObject({
    from: { name: 'Форма сайта' },
    subject: 'Заявка с сайта',
    text: 'Даша',
  });
});

test('attachments are returned in the requested order', async () => {
  const ref = { folder: 'INBOX', uid: 1 };
  const files = await readAttachments(context, account, ref, [1, 0]);
  expect(files.map(({ filename, size }) => [filename, size])).toEqual([
    ['contract.pdf', 8],
    ['logo.png', 68],
  ]);
  expect(Buffer.from(files[0]?.contentBase64 ?? '', 'base64').toString()).toBe('%PDF-1.4');
  const failure = (indices: number[], uid = 1) => readAttachments(context, account, { ...ref, uid }, indices);
  await expect(failure([0, 0])).rejects.toThrow('Некорректное вложение');
  await expect(failure([2])).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'Вложение не найдено' });
  await expect(failure([0], 99)).rejects.toThrow('Письмо больше не существует в этой папке');
});

test.each([-1, 0, 1])(
  'a letter that ends %d bytes after a piece boundary is read completely',
  async (more) => {
    const folder = `Размер ${more}`;
    const head = 'Subject: a\r\n\r\n';
    const body = 'x'.repeat(2 * 512 * 1024 - head.length + more);
    await server.addMessages(user.email, folder, [{ source: head + body }]);
    const { text } = await readMessage(context, account, { folder, uid: 1 });
    expect(text.length).toBe(body.length);
  },
);

test('a letter deleted while it is read is not treated as complete', async () => {
  const folder = 'Удаляемое';
  await server.addMessages(user.email, folder, [{ source: `Subject: a\r\n\r\n${'x'.repeat(600_000)}` }]);
  const deleteElsewhere = () =>
    withClient(context, account, async (other) => {
      await other.openMailbox(folder);
      await other.move([1], 'Корзина');
    });
  const beingDeleted = mailServiceContext({
    createImap(...settings) {
      const client = createImapClient(...settings);
      const { fetch } = client;
      client.fetch = async (uids, items) => {
        if (typeof items.source === 'object' && items.source.start) await deleteElsewhere();
        return fetch(uids, items);
      };
      return client;
    },
  });
  await expect(readMessage(beingDeleted, account, { folder, uid: 1 })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  });
});

test('a reference to a recreated folder reads nothing', async () => {
  const ref = { folder: 'INBOX', uid: 1, uidValidity: '1' };
  await expect(readMessage(context, account, ref)).rejects.toMatchObject({ code: 'STALE_MAILBOX' });
});

test('a conversation is collected from all folders except the trash, each letter once, oldest first', async () => {
  const add = (folder: string, ...sources: string[]) =>
    server.addMessages(
      user.email,
      folder,
      sources.map((source) => ({ source })),
    );
  await add('Проекты', letter('root', [], 1), letter('other'), letter('root-2', ['root-2'], 9));
  await add('Отправленные', letter('answer', ['root'], 2));
  await add('Архив', letter('last', ['root', 'answer'], 4), letter('answer', ['root'], 2));
  await add('Корзина', letter('thrown', ['root'], 3));

  const thread = await listThread(context, account, { folder: 'Архив', uid: 1 });
  expect(thread.messages.map(({ subject, folder, folderRole }) => [subject, folder, folderRole])).toEqual([
    ['root', 'Проекты', undefined],
    ['answer', 'Архив', '\\Archive'],
    ['last', 'Архив', '\\Archive'],
  ]);
  expect(thread.partial).toBe(false);
  const alone = await listThread(context, account, { folder: 'Проекты', uid: 2 });
  expect(alone.messages.map(({ subject }) => subject)).toEqual(['other']);
});

test('a long conversation stops at 80 letters and says so', async () => {
  const sources = Array.from({ length: 90 }, (_, n) => ({ source: letter(`n${n}`, ['start']) }));
  await server.addMessages(user.email, 'Рассылка', sources);
  const thread = await listThread(context, account, { folder: 'Рассылка', uid: 5 });
  expect(thread.messages).toHaveLength(80);
  expect(thread.partial).toBe(true);
});
