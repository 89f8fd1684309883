import { afterEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { statusWith, wholeCopy } from '../../../tests/archive/archive-status.ts';
import { openTestArchive } from '../../../tests/archive/test-archive.ts';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startGmailImap } from '../../../tests/mail-servers/gmail-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createMailService } from '../../mail/service/mail-service.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import { createMailArchiveSync } from './mail-archive-sync.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const letter = (name: string, length = 1_000) => ({
  source: `Subject: ${name}\r\nMessage-ID: <${name}@x>\r\n\r\nПисьмо ${name}\r\n${'Текст. '.repeat(length)}\r\n`,
});
afterEach(() => void vi.useRealTimers());

function startDownload(archive: MailArchive, account: MailAccount) {
  const sync = createMailArchiveSync({
    archive,
    mail: createMailService(),
    loadAccounts: async () => [account],
    describeError: String,
  });
  sync.start();
  return Object.assign(sync, { [Symbol.asyncDispose]: () => sync.stop() });
}

test('a letter with several labels is downloaded and stored once, and complete in each of them', async () => {
  await using dovecot = await startDovecot({ users: [user], specialFolders: {} });
  await using gmail = await startGmailImap(dovecot);
  const labels = ['INBOX', 'Вся почта', 'Важное', 'Работа'];
  const letters = Array.from({ length: 60 }, (_, index) => letter(`${index}`, index % 10 ? 1_000 : 30_000));
  await dovecot.addLabelled(user.email, labels, letters);
  await using test = await openTestArchive();
  const { archive } = test;
  const account = testAccount(user, gmail);
  await using sync = startDownload(archive, account);
  await wholeCopy(sync);

  const bytes = letters.reduce((sum, { source }) => sum + Buffer.byteLength(source), 0);
  expect(gmail.bytes).toBeLessThan(1.1 * bytes);
  expect((await archive.storageUsage()).byAccount[account.id]).toBeLessThan(1.1 * bytes);
  for (const path of labels) {
    const state = await archive.getFolder(account.id, path);
    const { messages } = await archive.listPage(account.id, path, state?.uidValidity, { limit: 100 });
    expect(messages.map(({ preview }) => preview.slice(0, 9))).toEqual(
      letters.map((_, index) => `Письмо ${59 - index}`.padEnd(9).slice(0, 9)),
    );
  }
});

test("Google's daily limit is respected after a restart, while new letters still arrive", async () => {
  await using dovecot = await startDovecot({ users: [user], specialFolders: {} });
  await dovecot.addMessages(user.email, 'INBOX', [letter('old')]);
  await using test = await openTestArchive();
  const account = { ...testAccount(user, dovecot), provider: 'gmail' } as const;
  const hour = Math.floor(Date.now() / 3_600_000);
  await test.archive.setSyncCheckpoint(account.id, { traffic: { [hour]: 1_200_000_000 } });

  const archive = await test.reopen();
  await using sync = startDownload(archive, account);
  await statusWith(sync, ({ error }) => error?.includes('за сутки') === true);
  await dovecot.addMessages(user.email, 'INBOX', [letter('new')]);
  await vi.waitUntil(
    async () => {
      sync.wake(account.id);
      return (await archive.count(account.id)) === 1;
    },
    { interval: 300 },
  );

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 3_600_000 });
  sync.wake(account.id);
  await wholeCopy(sync);
  expect(await archive.count(account.id)).toBe(2);
});
