import { expect, test } from 'vitest';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { controllerOn, vaultInMemory } from '../../tests/controller-on.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { hasCourier, startCourier } from '../../tests/mail-servers/courier.ts';
import { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { withClient } from '../mail/service/mail-connection.ts';
import { createMailService } from '../mail/service/mail-service.ts';
import { mailServiceContext } from '../mail/service/mail-service-context.ts';

const accountId = 'anna';
const refOf = (message: MessageSummary | undefined) => {
  if (!message) throw new Error('The message is not listed.');
  return { accountId, ...messagePlace(message) };
};

test('mail on Courier is listed, read, marked and sorted into folders', async ({ skip }) => {
  skip(!hasCourier, 'The mail server Courier is not installed here.');
  await using server = await startCourier();
  const account = testAccount({ email: 'anna@velmora.test', password: 'secret' }, server);
  await withClient(mailServiceContext(), account, async (client) => {
    for (const subject of ['один', 'два', 'три']) {
      const letter = `Subject: ${subject}\r\nFrom: boris@velmora.test\r\n\r\nТекст: ${subject}`;
      await client.append('INBOX', Buffer.from(letter), []);
    }
  });
  const page = openMailPage(createProfileInMemory({ accounts: [account] }), createMailService());
  const settled = () => expect.poll(async () => (await page.status()).pending).toBe(0);
  const list = async (folder: string) =>
    (await page.list(account, folder)).map(({ subject, read, starred }) => [subject, read, starred]);

  await page.listFolders(accountId);
  const [three, two, one] = await page.list(account, 'INBOX');
  expect(await page.readMessage(refOf(one))).toMatchObject({
    subject: 'один',
    text: expect.stringContaining('Текст: один'),
  });
  const { path: work = '' } = await page.createMailFolder({ accountId, name: 'Работа' });
  await page.moveMessage({ ...refOf(three), destination: work });
  await page.updateMessage({ ...refOf(two), read: true, starred: true });
  await page.renameMailFolder({ accountId, path: work, name: 'Дела ~' });
  await settled();
  expect(await page.status()).toEqual({ pending: 0, failed: 0 });
  expect(await list('INBOX')).toEqual([
    ['два', true, true],
    ['один', true, false],
  ]);
  expect(await list('INBOX.Дела ~')).toEqual([['три', false, false]]);

  const { path: refused = '' } = await page.createMailFolder({ accountId, name: '1/2' });
  await page.moveMessage({ ...refOf(two), destination: refused });
  await page.deleteMailFolder({ accountId, path: 'INBOX.Дела ~' });
  await settled();
  const error = expect.stringContaining('Не удалось создать папку на почтовом сервере.');
  expect(await page.status()).toEqual({ pending: 0, failed: 1, accountId, error });
  expect((await page.listFolders(accountId)).map(({ path }) => path)).toEqual(['INBOX']);
  expect(await list('INBOX')).toHaveLength(2);
  await page.queue.stop();
});

test('a whole day on Courier: a draft is sent, its copy kept, moved and deleted', async ({ skip }) => {
  skip(!hasCourier, 'The mail server Courier is not installed here.');
  const user = { email: 'anna@velmora.test', password: 'secret' };
  await using server = await startCourier();
  await using smtp = await startSmtp({ users: [user] });
  await using computer = await openTestArchive();
  const account = testAccount(user, server, smtp);
  const controller = controllerOn(computer, vaultInMemory({ accounts: [account] }));
  const { operations } = controller;
  await operations.getState();
  controller.start();
  const subjects = async (folder: string) => {
    const query = { accountId, folder, exactFolder: true, cursor: {}, preferLive: true };
    return (await operations.listMessages(query)).messages.map(({ subject }) => subject);
  };
  const settled = () => expect.poll(async () => (await operations.getState()).mailMutations.pending).toBe(0);

  for (const subject of ['Смета', 'Акт']) {
    const letter = { accountId, to: 'boris@velmora.test', subject, text: 'Готово.', attachmentIds: [] };
    const { id } = await operations.saveDraft(letter);
    const sent = await operations.sendMessage({ ...letter, draftId: id });
    expect(sent).toMatchObject({ sentCopySaved: true });
  }
  expect(smtp.received).toHaveLength(2);
  expect((await operations.getState()).drafts).toEqual([]);
  expect(await subjects('INBOX.Sent')).toEqual(['Акт', 'Смета']);

  await operations.createMailFolder({ accountId, name: 'Trash' });
  await settled();
  const query = { accountId, folder: 'INBOX.Sent', exactFolder: true, cursor: {}, preferLive: true };
  const [copy] = (await operations.listMessages(query)).messages;
  await operations.moveMessage({ ...refOf(copy), destination: 'INBOX' });
  await settled();
  expect([await subjects('INBOX.Sent'), await subjects('INBOX')]).toEqual([['Смета'], ['Акт']]);
  const [arrived] = (await operations.listMessages({ ...query, folder: 'INBOX' })).messages;
  await operations.moveMessage({ ...refOf(arrived), action: 'trash' });
  await settled();
  expect([await subjects('INBOX'), await subjects('INBOX.Trash')]).toEqual([[], ['Акт']]);
  expect((await operations.getState()).mailMutations.failed).toBe(0);
  await controller.stop();
});
