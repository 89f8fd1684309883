import { expect, test } from 'vitest';
import type { CursorListing } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { projectMessages } from './mail-projection.ts';

test('a folder asked for by its role shows its mail before the folders of the mailbox are known', () => {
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

test('a letter put back into a folder with a damaged name does not keep the list from loading', () => {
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
