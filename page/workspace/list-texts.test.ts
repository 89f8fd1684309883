import { expect, test } from 'vitest';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { connectionText } from './list-texts.ts';
import { initialStateSnapshot, initialWorkspaceState } from './workspace-state.ts';
import type { WorkspaceView } from './workspace-view.ts';

const mailbox = (id: string): PublicMailAccount => ({
  id,
  provider: 'custom',
  email: `${id}@example.test`,
  displayName: id,
});

test.each([
  { waiting: ['signed-out'], told: 'Изменения сохранены локально.' },
  { waiting: ['signed-out', 'own'], told: 'Изменения сохранены локально. Синхронизация с почтой…' },
])('waiting changes of $waiting are shown as "$told"', ({ waiting, told }) => {
  const state = initialWorkspaceState();
  state.snapshot = {
    ...initialStateSnapshot,
    accounts: [{ ...mailbox('signed-out'), isReleased: true }, mailbox('own')],
    mailMutations: { pending: 2, failed: 0, waitingAccounts: waiting },
  };
  expect(connectionText(state, { messages: [] } as unknown as WorkspaceView)).toBe(told);
});
