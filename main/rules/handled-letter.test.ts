import { expect, test } from 'vitest';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { InboxPosition, MailProvider } from '../mail/mail-provider.ts';
import { createNotificationPoll } from '../notices/new-mail-poll.ts';

test("a rule doesn't move a new letter that the user has just moved, even if that move is still queued", async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const server = new SimulatedMailbox(account);
  server.add('INBOX', ['письмо 1', 'письмо 2']);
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
  const store = createProfileInMemory({ accounts: [account], mailRules: [rule] });
  const page = openMailPage(
    store,
    Object.assign(server, { inboxNotificationPage }) as unknown as MailProvider,
  );
  const poll = createNotificationPoll({
    readState: store.load,
    mail: page.notificationMail,
    notify: async () => {},
  });
  await poll(() => true);
  await page.listFolders('a');
  const [second] = await page.list(account, 'INBOX');
  if (!second) throw new Error('The inbox is empty.');
  server.takesChanges = false;
  await page.moveMessage({ ...second, destination: 'Дела', summary: second });
  await poll(() => true);
  server.takesChanges = true;
  page.queue.serverAnswered(account);
  await expect.poll(async () => (await page.status()).pending).toBe(0);
  const names = (path: string) => server.folders.get(path)?.messages.map(({ name }) => name);
  expect([names('Дела'), names('Покупки')]).toEqual([['письмо 2'], ['письмо 1']]);
  await page.queue.stop();
});
