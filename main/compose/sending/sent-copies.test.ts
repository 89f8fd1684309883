/*
 * Checks when kept copies of sent letters reach the server, with a fake clock and a profile in
 * memory. Each test starts the filing loop through one helper, moves the clock, then counts calls
 * of the mocked `fileSentCopy` and expects the profile's list of unfiled copies to end empty.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { ImapFailure } from '../../mail/imap/imap-failure.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { createSentCopies } from './sent-copies.ts';

const account = testAccount({ email: 'anna@example.org', password: 'p' }, { host: 'localhost', port: 1 });

function startCopies(
  fileSentCopy: () => Promise<void>,
  unfiledCopies: ProfileDocument['unfiledCopies'] = [],
) {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const profile = createProfileInMemory({ accounts: [account], unfiledCopies });
  // Without pieces the source becomes an empty buffer, which is still truthy, so the loop files it
  // instead of skipping the copy.
  const attachments = { ofDraft: () => [] };
  const copies = createSentCopies({ ...profile, mail: { fileSentCopy }, attachments, changed() {} });
  copies.start();
  onTestFinished(() => {
    copies.stop();
    vi.useRealTimers();
  });
  return { copies, profile };
}

test('storing a sent copy in a full mailbox is retried less and less often until it succeeds', async () => {
  const fileSentCopy = vi.fn(async () => {
    throw new ImapFailure('Quota exceeded', { refusal: 'request' });
  });
  const kept = { accountId: account.id, messageId: '<1@x>', attachments: [] };
  const { profile } = startCopies(fileSentCopy, [kept]);
  await vi.advanceTimersByTimeAsync(2 * 60 * 60_000);
  // A try every minute would make about 120 calls in these two hours.
  expect(fileSentCopy.mock.calls.length).toBeLessThan(10);
  fileSentCopy.mockResolvedValue(undefined as never);
  // Pauses are capped at 60 minutes and the loop runs each minute, so 61 minutes must include
  // another try.
  await vi.advanceTimersByTimeAsync(61 * 60_000);
  expect((await profile.load()).unfiledCopies).toEqual([]);
});

test("a copy is stored in Sent only if the provider hasn't done it within some seconds", async () => {
  const fileSentCopy = vi.fn(async () => {});
  const { copies, profile } = startCopies(fileSentCopy);
  const copy = { messageId: '<1@x>', source: Buffer.from('Смета'), mayComeByItself: true } as const;
  await profile.mutate((stored) => copies.keep(stored, account.id, copy, async () => []));
  // True here means only that nothing failed: the copy is still kept, and a timer will wake the
  // loop.
  expect(await copies.fileNow(account, copy, true)).toBe(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(fileSentCopy).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(11_000);
  expect(fileSentCopy).toHaveBeenCalledOnce();
  expect((await profile.load()).unfiledCopies).toEqual([]);
});
