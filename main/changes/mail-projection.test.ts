import { expect, onTestFinished, test, vi } from 'vitest';
import type { CursorListing } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { projectMessages } from './mail-projection.ts';

test("a folder requested by its role shows its mail before the mailbox's folders are known", () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const binned = { accountId: 'a', folder: 'Корзина', uid: 1, uidValidity: '7', date: '' } as MessageSummary;
  const page = { messages: [binned], nextCursor: {} } as unknown as CursorListing;
  const starring = {
    operation: 'updateFlags',
    input: { folder: 'INBOX', uid: 5, uidValidity: '7', starred: true },
    messages: [],
  } as unknown as MailMutationJob;
  const queue = { jobsFor: () => [starring], foldersFor: () => [] };
  const shown = projectMessages(
    page,
    { folder: 'Trash' },
    [account],
    { accounts: [account] } as never,
    queue,
  );
  expect(shown.messages).toEqual([binned]);
});

test('the list loads even if a letter is being moved to a folder with a damaged name', () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const damaged = 'Проекты \ud83d';
  const source = { folder: 'INBOX', uid: 5, uidValidity: '7' };
  const moving = {
    operation: 'batchMessages',
    input: { folder: 'INBOX', uids: [5], uidValidity: '7', action: 'move', destination: damaged },
    messages: [{ source, target: { folder: damaged, uid: 1, uidValidity: '0' } }],
  } as unknown as MailMutationJob;
  const listed = { accountId: 'a', ...source, date: '' } as MessageSummary;
  const page = { messages: [listed], nextCursor: {} } as unknown as CursorListing;
  const queue = { jobsFor: () => [moving], foldersFor: () => [] };
  const query = { folder: damaged, exactFolder: true };
  const shown = projectMessages(page, query, [account], { accounts: [account] } as never, queue);
  expect(shown.messages).toMatchObject([{ folder: damaged, uid: 1 }]);
});

test('a letter is listed and counted once, even between its move on the server and the answer', async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const mailbox = new SimulatedMailbox(account);
  mailbox.add('INBOX', ['план', 'счёт']);
  mailbox.add('Дела');
  const [moved, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const move = mailbox.batchMessages.bind(mailbox);
  mailbox.batchMessages = async (...request) => {
    const result = await move(...request);
    moved.resolve();
    await answered.promise;
    return result;
  };
  const page = openMailPage(createProfileInMemory({ accounts: [account] }), mailbox as unknown as MailAccess);
  await page.listFolders('a');
  const [letter] = await page.list(account, 'INBOX');
  if (!letter) throw new Error('The inbox is empty.');
  const { uid, uidValidity = '' } = letter;
  const ref = { accountId: 'a', folder: 'INBOX', uid, uidValidity };
  await page.moveMessage({ ...ref, destination: 'Дела', summary: letter });
  await moved.promise;
  expect(await page.list(account, 'Дела')).toMatchObject([{ subject: 'счёт' }]);
  expect(await page.getInboxUnreadCounts(['a'])).toEqual({ a: 1 });
  answered.resolve();
  await page.queue.stop();
});

test('a moved letter keeps its preview', () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const source = { folder: 'Trash', uid: 5, uidValidity: '7' };
  const real = { folder: 'INBOX', uid: 9, uidValidity: '8' };
  const summary = { date: '2026-12-25T10:00:00.000Z', preview: 'Добрый день!' };
  const moved = {
    operation: 'batchMessages',
    status: 'applied',
    input: { folder: 'Trash', uids: [5], uidValidity: '7', action: 'move', destination: 'INBOX' },
    messages: [{ source, target: { folder: 'INBOX', uid: 1, uidValidity: '0' }, real, summary }],
  } as unknown as MailMutationJob;
  const listed = { accountId: 'a', ...real, date: summary.date, preview: '' } as MessageSummary;
  const page = { messages: [listed], nextCursor: {} } as unknown as CursorListing;
  const queue = { jobsFor: () => [moved], foldersFor: () => [] };
  const shown = projectMessages(page, {}, [account], { accounts: [account] } as never, queue);
  expect(shown.messages).toMatchObject([{ uid: 9, preview: 'Добрый день!' }]);
});

test('letters moved back offline are listed, and marked as newer than the stored list', () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const inbox = { folder: 'INBOX', uid: 5, uidValidity: '7', methodEpoch: 2 };
  const archived = { ...inbox, folder: 'Archive' };
  const summary = { date: '2026-12-25T10:00:00.000Z', subject: 'счёт' };
  const jobs = [
    { input: {}, messages: [{ source: inbox, target: archived, real: archived, summary }], appliedAt: 1 },
    { input: {}, messages: [{ source: archived, target: inbox, summary }] },
  ] as unknown as MailMutationJob[];
  const page = { messages: [], nextCursor: {}, cachedScopes: ['a'] } as unknown as CursorListing;
  const queue = { jobsFor: () => jobs, foldersFor: () => [] };
  const shown = projectMessages(page, {}, [account], { accounts: [account] } as never, queue);
  expect(shown.messages).toMatchObject([{ ...inbox, subject: 'счёт' }]);
  expect(shown.observed).toEqual([{ accountId: 'a', ...inbox, read: false, starred: false }]);
});

test("a change stays visible for two minutes, even if the server's lists are outdated", async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'a@mail.ru', password: 'x' });
  const mailbox = new SimulatedMailbox(account);
  mailbox.add('INBOX', ['план', 'счёт']);
  mailbox.add('Дела');
  const page = openMailPage(createProfileInMemory({ accounts: [account] }), mailbox as unknown as MailAccess);
  await page.listFolders('a');
  const [letter] = await page.list(account, 'INBOX');
  if (!letter) throw new Error('The inbox is empty.');
  await page.moveMessage({ ...letter, destination: 'Дела', summary: letter });
  await page.createMailFolder({ accountId: 'a', name: 'Итоги' });
  const [other] = await page.list(account, 'INBOX');
  if (!other) throw new Error('The inbox is empty.');
  await page.updateMessage({ ...other, read: true, summary: other });
  expect(await page.list(account, 'Дела')).toHaveLength(1);
  await expect.poll(async () => (await page.status()).pending).toBe(0);
  expect(await page.list(account, 'Дела')).toHaveLength(1);

  mailbox.folders.get('Дела')?.messages.pop();
  mailbox.folders.delete('Итоги');
  for (const message of mailbox.folders.get('INBOX')?.messages ?? []) message.read = false;
  expect(await page.list(account, 'INBOX')).toMatchObject([{ read: true }]);
  expect(await page.list(account, 'Дела')).toHaveLength(1);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await page.list(account, 'INBOX')).toMatchObject([{ read: false }]);
  expect(await page.list(account, 'Дела')).toEqual([]);
  expect((await page.listFolders('a')).map(({ path }) => path)).toEqual(['INBOX', 'Дела']);
  await page.queue.stop();
});
