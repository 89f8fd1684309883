import { expect, test } from 'vitest';
import { testAccount } from '../../tests/test-account.ts';
import { testMessage } from '../../tests/test-message.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { fail } from '../kit/mail-input.ts';
import type { ArchiveMailboxWindow, MailProvider } from '../mail/mail-provider.ts';
import { requireMeantLetters } from './meant-letters.ts';

const account = testAccount({ email: 'anna@velmora.test', password: 'x' }, { host: 'localhost', port: 1 });
const { signal } = new AbortController();
const folder = 'INBOX';

/** A move of these letters as sent to the sync service. */
const moveOf = (uids: number[]) =>
  ({
    operation: 'batchMessages',
    input: { folder, uids, action: 'trash' },
    messages: uids.map((uid) => ({ source: { folder, uid }, target: { folder: 'Trash', uid } })),
    letters: new Map(uids.map((uid) => [uid, testMessage(uid)])),
  }) as unknown as MailMutationJob;

/** A folder with a hundred letters, some of which were replaced by others. */
function folderWith(
  replaced: number[],
  questions: number[][] = [],
): Pick<MailProvider, 'withArchiveMailbox'> {
  const letters = Array.from({ length: 100 }, (_, index) => {
    const uid = index + 1;
    return testMessage(uid, replaced.includes(uid) ? { messageId: `<new ${uid}@x>` } : {});
  });
  const list = async (first: number, last: number) => {
    questions.push([first, last]);
    return letters.slice(first - 1, last);
  };
  const window = { headUid: 100, list } as unknown as ArchiveMailboxWindow;
  return { withArchiveMailbox: (_account, _path, operation) => operation(window) };
}

test('a move through the sync service is refused if its UID now belongs to another letter', async () => {
  const questions: number[][] = [];
  await requireMeantLetters(folderWith([99], questions), account, moveOf([100, 3, 50, 51]), signal);
  expect(questions).toEqual([
    [3, 50],
    [51, 51],
    [100, 100],
  ]);
  const other = requireMeantLetters(folderWith([99]), account, moveOf([3, 99]), signal);
  await expect(other).rejects.toMatchObject({ code: 'STALE_MAILBOX' });
});

test('a move is retried offline, and left to the service if that may already have made it', async () => {
  const failing = (code: string) => ({ withArchiveMailbox: async () => fail('', code) });
  await requireMeantLetters(failing('FOLDER_MISSING'), account, moveOf([1]), signal);
  const waiting = requireMeantLetters(failing('ECONNREFUSED'), account, moveOf([1]), signal);
  await expect(waiting).rejects.toMatchObject({ code: 'ECONNREFUSED' });
});
