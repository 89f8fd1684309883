import { expect, onTestFinished, test, vi } from 'vitest';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { ImapFailure } from '../../mail/imap/imap-failure.ts';
import { createSentCopies } from './sent-copies.ts';

test('a full mailbox is sent the copy of a letter ever less often, and has it once there is room', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const account = testAccount({ email: 'anna@example.org', password: 'p' }, { host: 'localhost', port: 1 });
  const unfiledCopies = [{ accountId: account.id, messageId: '<1@x>', attachments: [] }];
  const profile = createProfileInMemory({ accounts: [account], unfiledCopies });
  const fileSentCopy = vi.fn(async () => {
    throw new ImapFailure('Quota exceeded', { refused: true });
  });
  const attachments = { ofDraft: () => [] };
  const copies = createSentCopies({ ...profile, mail: { fileSentCopy }, attachments, changed() {} });
  copies.start();
  await vi.advanceTimersByTimeAsync(2 * 60 * 60_000);
  expect(fileSentCopy.mock.calls.length).toBeLessThan(10);
  fileSentCopy.mockResolvedValue(undefined as never);
  await vi.advanceTimersByTimeAsync(61 * 60_000);
  copies.stop();
  expect((await profile.load()).unfiledCopies).toEqual([]);
});
