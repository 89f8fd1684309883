import { expect, onTestFinished, test, vi } from 'vitest';
import { openTestArchive } from '../../../tests/archive/test-archive.ts';
import { controllerOn, vaultInMemory } from '../../../tests/controller-on.ts';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startSmtp } from '../../../tests/mail-servers/smtp.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import { RefusedSignIns } from './refused-sign-ins.ts';

const user = { email: 'anna@velmora.test', password: 'старый' };
const changed = { ...user, password: 'новый' };

test('a password that was changed at the provider is tried once, until the new one is saved', async () => {
  await using imap = await startDovecot({ users: [changed] });
  await using smtp = await startSmtp({ users: [changed] });
  await imap.addMessages(user.email, 'INBOX', [{ source: 'Subject: Смета\r\n\r\nТекст\r\n' }]);
  await using computer = await openTestArchive();
  const account = testAccount(user, imap, smtp);
  const rule = { id: 'r', accountId: account.id, from: 'boris', subject: '', enabled: true, action: 'read' };
  const sendAt = new Date(Date.now() - 60_000).toISOString();
  const letter = testDraft('a', { accountId: account.id });
  const scheduled = { draftId: 'a', accountId: account.id, subject: '', sendAt, status: 'pending' };
  const controller = controllerOn(
    computer,
    vaultInMemory({
      accounts: [account],
      mailRules: [rule],
      notificationPreferences: { accountIds: [account.id] },
      drafts: [letter],
      scheduledMail: [scheduled],
    } as Parameters<typeof vaultInMemory>[0]),
  );
  const { operations } = controller;
  const list = () => operations.listMessages({ folder: 'INBOX', preferLive: true, cursor: {} });
  await operations.getState();
  controller.start();
  await operations.updateMessage({
    accountId: account.id,
    folder: 'INBOX',
    uid: 1,
    uidValidity: '1',
    read: true,
  });
  for (let look = 0; look < 5; look += 1) {
    await Promise.allSettled([list(), operations.listFolders(account.id), controller.resume()]);
  }
  await expect.poll(operations.listScheduledMail).toMatchObject([{ status: 'attention' }]);
  expect([imap.refusedSignIns, smtp.refusedSignIns]).toEqual([['старый'], 0]);

  await operations.retryMailArchive();
  expect((await list()).errors).toMatchObject([{ message: expect.stringContaining('отклонил вход') }]);
  expect(imap.refusedSignIns).toHaveLength(2);

  await operations.updateAccount({ id: account.id, password: changed.password });
  expect((await list()).messages).toMatchObject([{ subject: 'Смета' }]);
  await expect.poll(async () => (await operations.getState()).mailMutations.pending).toBe(0);
  await expect.poll(() => smtp.received.length).toBe(1);
  expect([imap.refusedSignIns.length, smtp.refusedSignIns]).toEqual([2, 0]);
  await controller.stop();
});

test('after an hour in which the server refused the right password, everything goes on by itself', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await using imap = await startDovecot({ users: [changed] });
  await using smtp = await startSmtp({ users: [user] });
  await imap.addMessages(user.email, 'INBOX', [{ source: 'Subject: Смета\r\n\r\nТекст\r\n' }]);
  await using computer = await openTestArchive();
  const account = testAccount(user, imap, smtp);
  const sendAt = new Date(Date.now() - 60_000).toISOString();
  const controller = controllerOn(
    computer,
    vaultInMemory({
      accounts: [account],
      drafts: [testDraft('a', { accountId: account.id })],
      scheduledMail: [{ draftId: 'a', accountId: account.id, subject: '', sendAt, status: 'pending' }],
    } as Parameters<typeof vaultInMemory>[0]),
  );
  const { operations } = controller;
  const list = () => operations.listMessages({ folder: 'INBOX', preferLive: true, cursor: {} });
  await operations.getState();
  controller.start();
  const letter = { accountId: account.id, folder: 'INBOX', uid: 1, uidValidity: '1' };
  await operations.updateMessage({ ...letter, read: true });
  await expect.poll(operations.listScheduledMail).toMatchObject([{ status: 'attention' }]);
  expect((await list()).errors).toHaveLength(1);

  imap.changeUser(user);
  vi.setSystemTime(Date.now() + 3_600_000);
  expect((await list()).messages).toMatchObject([{ subject: 'Смета' }]);
  await controller.resume();
  await expect
    .poll(async () => (await operations.getState()).mailMutations.pending, { timeout: 5_000 })
    .toBe(0);
  await expect.poll(() => smtp.received.length, { timeout: 5_000 }).toBe(1);
  expect(imap.refusedSignIns).toHaveLength(1);
  await controller.stop();
});

const MINUTE = 60_000;
test.each([
  { refusal: 'for now', triedAfter: [0, 0.5, 1.5, 3.5, 7.5, 15.5, 30.5, 45.5] },
  // A server under maintenance may call a right password wrong for an hour.
  { refusal: 'sign-in', triedAfter: [0, 60, 180, 420, 900, 1860, 3300, 4740] },
])(
  'after the refusal "$refusal" the server is tried ever more rarely, and at once if the user asks',
  (row) => {
    vi.useFakeTimers({ toFake: ['Date'], now: 0 });
    onTestFinished(() => void vi.useRealTimers());
    const refused = new RefusedSignIns();
    const signIn = { host: 'imap.velmora.test', port: 993, auth: { user: 'anna', pass: 'secret' } };
    const isTried = () => {
      try {
        refused.check(signIn);
        refused.note(signIn, { refusal: row.refusal });
        return true;
      } catch {
        return false;
      }
    };
    const triedAfter: number[] = [];
    while (triedAfter.length < row.triedAfter.length) {
      if (isTried()) triedAfter.push(Date.now() / MINUTE);
      vi.setSystemTime(Date.now() + MINUTE / 2);
    }
    expect(triedAfter).toEqual(row.triedAfter);
    refused.forgetAll();
    expect(isTried()).toBe(true);
  },
);
