/*
 * Checks how listNotices merges failures by remedy. Each case gives all its mailboxes the same
 * error and an offline copy, so the expected notices differ only through the connection statuses
 * and the sign-in to the sync service.
 */
import { expect, test } from 'vitest';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { initialStateSnapshot, initialWorkspaceState } from '../../workspace/workspace-state.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';
import { listNotices } from './list-notices.ts';

type Status = NonNullable<PublicMailAccount['cloudConnection']>['status'];
/**
 * Without a status the `cloudConnection` key is absent, which makes it a mailbox with its own
 * server: its failure can only lead to `retry`.
 */
const mailbox = (id: string, status?: Status): PublicMailAccount => ({
  id,
  provider: 'custom',
  email: `${id}@example.test`,
  displayName: id,
  ...(status && { cloudConnection: { id, status } }),
});

/**
 * A single mailbox keeps this message. Several with one sign-in remedy get the shared text in its
 * place, as the third case shows for `a` and `b`.
 */
const SIGNED_OUT = 'Войдите в Velmora Sync, чтобы пользоваться этим ящиком.';

test.each([
  {
    when: 'signed out of the service, with one mailbox there',
    accounts: [mailbox('a', 'connected')],
    connected: false,
    told: [['sync', `a@example.test: ${SIGNED_OUT}`]],
  },
  {
    when: 'signed out of the service, with three mailboxes there',
    accounts: [mailbox('a', 'connected'), mailbox('b', 'disconnected'), mailbox('c', 'connected')],
    connected: false,
    told: [['sync', '3 аккаунта: Войдите в Velmora Sync.']],
  },
  {
    when: 'two disconnected, and one whose own server fails',
    accounts: [mailbox('a', 'disconnected'), mailbox('b', 'reconnect_required'), mailbox('c')],
    connected: true,
    told: [
      ['retry', `c@example.test: ${SIGNED_OUT}\nc@example.test: показана офлайн-копия.`],
      ['accounts', 'a@example.test, b@example.test: Требуется повторный вход.'],
    ],
  },
])('each problem is shown once, with its solution: $when', ({ accounts, connected, told }) => {
  const state = initialWorkspaceState();
  state.snapshot = { ...initialStateSnapshot, accounts, sync: { email: '', connected } };
  const ids = accounts.map(({ id }) => id);
  const errors = ids.map((accountId) => ({ accountId, message: SIGNED_OUT }));
  state.feed = { ...state.feed, errors, offlineAccounts: ids, tellsCopies: true };
  // The cast is enough because listNotices takes only `accounts` from the view.
  const notices = listNotices(state, { accounts } as unknown as WorkspaceView);
  expect(notices.map(({ remedy, text }) => [remedy, text])).toEqual(told);
});
