import { expect, test } from 'vitest';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { InboxPosition, MailAccess } from '../mail/access/mail-access.ts';
import { createNotificationPoll } from '../notices/new-mail-poll.ts';

/** A program with a rule that moves all letters to "Покупки". */
async function openWithRule(...letters: string[]) {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const server = new SimulatedMailbox(account);
  server.add('INBOX', letters);
  for (const path of ['Дела', 'Покупки']) server.add(path);
  const position = { uid: 0, uidValidity: '1' };
  const inboxNotificationPage = async (_: unknown, before?: InboxPosition) => ({
    position,
    head: position,
    messages: before ? (await server.listMessages(account, {})).messages.toReversed() : [],
  });
  const rule = {
    id: 'r',
    accountId: 'a',
    from: '',
    subject: 'письмо',
    action: 'move' as const,
    destination: 'Покупки',
    enabled: true,
  };
  const memory = createProfileInMemory({ accounts: [account], mailRules: [rule] });
  const disk = { isFull: false };
  const mutate: typeof memory.mutate = async (...change) => {
    if (disk.isFull) throw new Error('disk full');
    return memory.mutate(...change);
  };
  const store = { ...memory, mutate };
  const page = openMailPage(store, Object.assign(server, { inboxNotificationPage }) as unknown as MailAccess);
  const poll = createNotificationPoll({
    readState: store.load,
    mail: page.notificationMail,
    notify: async () => {},
  });
  await poll(() => true);
  await page.listFolders('a');
  return {
    account,
    disk,
    server,
    page,
    poll: () => poll(() => true),
    settled: () => expect.poll(async () => (await page.status()).pending).toBe(0),
    names: (path: string) => server.folders.get(path)?.messages.map(({ name }) => name),
  };
}

test("a rule doesn't move a new letter that the user has just moved, even if that move is still queued", async () => {
  const { account, server, page, poll, settled, names } = await openWithRule('письмо 1', 'письмо 2');
  const [second] = await page.list(account, 'INBOX');
  if (!second) throw new Error('The inbox is empty.');
  server.takesChanges = false;
  await page.moveMessage({ ...second, destination: 'Дела', summary: second });
  await poll();
  server.takesChanges = true;
  page.queue.serverAnswered(account);
  await settled();
  expect([names('Дела'), names('Покупки')]).toEqual([['письмо 2'], ['письмо 1']]);
  await page.queue.stop();
});

test("a rule that had to wait for room on the disk doesn't move a letter that the user has moved since", async () => {
  const { account, disk, page, poll, settled, names } = await openWithRule('письмо 1', 'письмо 2');
  disk.isFull = true;
  await poll();
  disk.isFull = false;
  const [second] = await page.list(account, 'INBOX');
  if (!second) throw new Error('The inbox is empty.');
  await page.moveMessage({ ...second, destination: 'Дела', summary: second });
  await settled();
  await poll();
  await settled();
  expect([names('Дела'), names('Покупки')]).toEqual([['письмо 2'], ['письмо 1']]);
  await page.queue.stop();
});

test('a rule leaves a letter in the inbox that the user has moved there', async () => {
  const { account, server, page, poll, settled, names } = await openWithRule();
  server.add('Дела', ['письмо']);
  const [letter] = await page.list(account, 'Дела');
  if (!letter) throw new Error('The folder is empty.');
  await page.moveMessage({ ...letter, destination: 'INBOX', summary: letter });
  await settled();
  await poll();
  await settled();
  expect([names('INBOX'), names('Покупки')]).toEqual([['письмо'], []]);
  await page.queue.stop();
});
