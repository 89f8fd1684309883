import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { guardLiveMailOperation, stampLiveMailResult } from './method-reference.ts';

const account = (methodEpoch?: number) =>
  ({ id: 'a', cloudConnection: { id: 'c', methodEpoch } }) as unknown as MailAccount;

test.each([
  { epoch: undefined, reference: undefined, current: true },
  { epoch: undefined, reference: 0, current: true },
  { epoch: undefined, reference: 1, current: false },
  { epoch: undefined, reference: null, current: false },
  { epoch: 2, reference: undefined, current: false },
  { epoch: 2, reference: 2, current: true },
])('a reference of epoch $reference is current under $epoch: $current', ({ epoch, reference, current }) => {
  const refs = [{ methodEpoch: epoch }, { methodEpoch: reference }];
  const guard = () => guardLiveMailOperation(account(epoch), 'withRawMessages', [refs]);
  if (current) expect(guard).not.toThrow();
  else expect(guard).toThrow('Способ входа в почту изменился. Обновите список писем.');
});

test('live results carry the current epoch; archived pages and other accounts keep theirs', () => {
  const live = { messages: [{ accountId: 'a', methodEpoch: 2 }, { accountId: 'b' }] };
  const stamped = { messages: [{ accountId: 'a', methodEpoch: 3 }, { accountId: 'b' }] };
  const cached = { ...live, cached: true };
  expect(stampLiveMailResult(account(3), 'listMessages', live)).toEqual(stamped);
  expect(stampLiveMailResult(account(3), 'listMessages', cached)).toBe(cached);
  const folders = {
    pages: [
      { path: 'A', page: live },
      { path: 'B', error: 'x' },
    ],
  };
  expect(stampLiveMailResult(account(3), 'listAcrossFolders', folders)).toEqual({
    pages: [
      { path: 'A', page: stamped },
      { path: 'B', error: 'x' },
    ],
  });
  expect(stampLiveMailResult(account(), 'listMessages', live)).toBe(live);
});
