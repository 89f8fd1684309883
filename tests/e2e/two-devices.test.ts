import { expect, test } from 'vitest';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { callBridge } from '../../tools/sandbox/window-access.ts';
import { openProgram } from './harness.ts';

test('a second computer has a profile of its own and the same sync service', async () => {
  await using app = await openProgram({ devices: 2, messages: 1 });
  const states = await Promise.all(app.devices.map(({ page }) => callBridge(page, 'getState')));
  const { origin } = app.syncService;
  expect(states).toMatchObject([{ stagingSyncOrigin: origin }, { stagingSyncOrigin: origin, accounts: [] }]);
  expect(states[0]?.accounts).not.toHaveLength(0);
  expect(app.syncService.user(syncAccount.email).credentialVersion).toBe(2);
});
