/*
 * Checks which new inbox letters are recognised as moved back from another folder. The test stores
 * three letters of one folder, waits until they can be found by Message-ID, and passes four inbox
 * letters to returnedLetters with a server that answers by UID.
 */
import { expect, test, vi } from 'vitest';
import { openTestArchive, putLetter } from '../../tests/archive/test-archive.ts';
import { testAccount } from '../../tests/test-account.ts';
import { testMessage } from '../../tests/test-message.ts';
import { fail } from '../kit/input/mail-input.ts';
import { returnedLetters } from './returned-letters.ts';
import { copyMark } from './store/copy-mark.ts';
import type { MailArchiveWorker } from './store/mail-archive-worker.ts';

test('a letter counts as returned to the inbox only if it has left its stored folder', async () => {
  await using test = await openTestArchive();
  const { archive } = test;
  const account = {
    ...testAccount({ email: 'a@b.test', password: 'x' }, { host: 'b.test', port: 993 }),
    id: 'a',
  };
  const mark = copyMark(account);
  await archive.replaceFolders('a', [{ path: 'Дела', name: 'Дела', specialUse: null, ...mark }]);
  // With backfillTo 0, ready set and nothing failed, the folder counts as complete. The lookup is
  // limited by path and uidValidity, so '3' must match the letters below.
  await archive.setFolder('a', 'Дела', { ...mark, uidValidity: '3', backfillTo: 0, ready: true, failed: [] });
  for (const uid of [1, 2, 3]) {
    const place = { id: `a:Дела:${uid}`, folder: 'Дела', uidValidity: '3' };
    await putLetter(archive, testMessage(uid, { ...place, size: 100 }));
  }
  const isLinked = async () =>
    !(await archive.findLinked('a', ['<1@velmora.test>'], [{ path: 'Дела', uidValidity: '3' }])).partial;
  await vi.waitUntil(isLinked);

  const inTheInbox = (uid: number, size = 100) =>
    testMessage(10 + uid, { messageId: `<${uid}@velmora.test>`, size });
  const returned = await returnedLetters(
    { archive, sync: {} as MailArchiveWorker },
    {
      // The second letter is in both folders.
      async resolveMailReminder({ id }, place) {
        // NOT_FOUND is the one error that counts as having left; letter 2 is still there, so inbox
        // letter 12 is dropped.
        return place.uid === 2 ? { accountId: id, ...place } : fail('Письма нет.', 'NOT_FOUND');
      },
    },
    account,
    // The third letter has the id of another one, as letters from a mailing list do.
    [inTheInbox(1), inTheInbox(2), inTheInbox(3, 120), inTheInbox(4)],
  );
  // Letter 13 differs in size, 120 against 100, and 14 has no stored copy, so neither reaches the
  // server.
  expect([...returned]).toEqual([11]);
});
