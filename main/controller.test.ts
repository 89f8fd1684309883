/*
 * Runs a whole controller against a temporary archive, a vault held in memory and, where sync
 * matters, a sync service created in the test. The tests drive it as the page would, through
 * operations such as getState, and through warmUp, start, resume and stop. They then look at what
 * reached the vault, the disk, the service or the callback for news. What they mainly guard is
 * order: no work before the profile opens, no web requests before start, and no end before the
 * last write.
 */
import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { openTestArchive } from '../tests/archive/test-archive.ts';
import { controllerOn, vaultInMemory } from '../tests/controller-on.ts';
import { connectMailbox } from '../tests/sync-service/connections.ts';
import { createSyncService } from '../tests/sync-service/sync-service.ts';
import { testAccount } from '../tests/test-account.ts';
import type { VaultData } from './accounts/vault-data.ts';
import { createDraftAttachmentStore } from './compose/drafts/draft-attachments.ts';

// Restores real time even if the first test fails before its own call, so that later tests don't
// inherit a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

test('only the page asks for a locked keyring, and background work starts once it is unlocked', async () => {
  await using test = await openTestArchive();
  // The removal left over as 'gone' serves as a probe: background work clears it, so an emptied
  // list shows that this work has run.
  const stored: { document: VaultData } = { document: { accounts: [], archivePendingRemovals: ['gone'] } };
  let isLocked = true;
  const read = vi.fn(async () => {
    if (isLocked) throw new Error('The keyring is locked');
    return stored.document;
  });
  const controller = controllerOn(test, {
    read,
    async write(document) {
      stored.document = document;
      return { ok: true };
    },
  });
  const { getState } = controller.operations;
  // With these two timers replaced, ten minutes of possible retries pass at once. The count then
  // has to stay at 1, which is the read made by the rejected getState; start() must add none.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  controller.start();
  await expect(getState()).rejects.toThrow('locked');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(read).toHaveBeenCalledTimes(1);

  vi.useRealTimers();
  isLocked = false;
  // A second getState opens the profile. That releases the work which start() left waiting,
  // without start() being called again.
  await getState();
  await expect.poll(() => stored.document.archivePendingRemovals).toEqual([]);
  await controller.stop();
});

test('the page is informed about each change that waits for its server', async () => {
  await using test = await openTestArchive();
  const account = testAccount(
    { email: 'anna@velmora.test', password: 'secret' },
    { host: 'localhost', port: 1 },
  );
  const tell = vi.fn();
  const document = { accounts: [account] };
  const vault = { read: async () => document, write: async () => ({ ok: true as const }) };
  const controller = controllerOn(test, vault, undefined, tell);
  const letter = { accountId: account.id, folder: 'INBOX', uid: 1, uidValidity: '7' };
  await controller.operations.updateMessage({ ...letter, read: true });
  // Comparing the whole list of calls also proves that one change gives one piece of news, not a
  // repeated one.
  expect(tell.mock.calls).toEqual([
    [{ mailMutations: { pending: 1, waitingAccounts: [account.id], failed: 0 } }],
  ]);
  await controller.stop();
});

test("the program finishes writing before it ends, even if the archive can't be closed", async () => {
  await using test = await openTestArchive();
  const written: VaultData[] = [];
  const disk = Promise.withResolvers<void>();
  const archive = {
    ...test.archive,
    async close() {
      // A caller that stops at the failure would finish before the disk does.
      setImmediate(disk.resolve);
      throw new Error('disk full');
    },
  };
  const controller = controllerOn(
    { ...test, archive },
    {
      read: async () => ({ accounts: [] }),
      async write(document) {
        await disk.promise;
        written.push(document);
        return { ok: true };
      },
    },
  );
  // Not awaited on purpose: the write hangs until close() lets the disk go on, and close() is
  // called by stop(). Waiting here would block the test for good.
  void controller.operations.setRailFavoriteAccounts({ initialize: true, accountIds: [] });
  await controller.stop();
  expect(written).toHaveLength(1);
});

const account = { email: 'anna@example.org', password: 'очень длинный пароль' };

test('draft attachments are kept if the profile is missing, and deleted if it has no drafts', async () => {
  await using computer = await openTestArchive();
  const files = join(computer.directory, 'draft-attachments');
  // The profile given here has no accounts or drafts, so nothing refers to the stored file and
  // pruning is free to delete it.
  await createDraftAttachmentStore(files).write({ accounts: [] }, randomUUID(), Buffer.from('смета'));
  // Each call creates a new controller, because pruning happens while a profile is restored.
  // getState causes that load.
  const start = (exists: boolean) =>
    controllerOn(computer, { ...vaultInMemory(), exists: async () => exists }).operations.getState();
  // The missing profile has to come first: the second start deletes the file that this one must
  // leave alone.
  await start(false);
  expect(await readdir(files)).toHaveLength(1);
  await start(true);
  expect(await readdir(files)).toHaveLength(0);
});

test('the sync service is asked while the window opens, then not until the first list has loaded', async () => {
  const service = createSyncService();
  await using computer = await openTestArchive();
  const vault = vaultInMemory();
  // This controller just prepares the vault. It registers and picks up the connected mailbox, so
  // that the controller under test begins with a profile that is already signed in.
  const before = controllerOn(computer, vault, service);
  await before.operations.syncAuth({ mode: 'register', ...account });
  connectMailbox(service.user(account.email), { provider: 'custom', email: 'studio@example.org' });
  await before.resume();
  const asked = vi.fn(service.fetch);
  const controller = controllerOn(computer, vault, { ...service, fetch: asked });
  await controller.warmUp();
  const early = asked.mock.calls.length;
  expect(early).toBeGreaterThan(0);
  await controller.operations.getState();
  // Resolves at once although nothing has started: the sync itself is held back until start() is
  // called.
  await controller.operations.startAutomaticSync();
  // Gives a request that was wrongly sent early real time to show up in the count.
  await setTimeout(50);
  expect(asked).toHaveBeenCalledTimes(early);
  controller.start();
  await expect.poll(() => asked.mock.calls.length).toBeGreaterThan(early);
  await controller.stop();
});

test('an appearance chosen on one computer is used on the other', async () => {
  const service = createSyncService();
  await using first = await openTestArchive();
  await using second = await openTestArchive();
  const [here, there] = [first, second].map(
    (computer) => controllerOn(computer, vaultInMemory(), service).operations,
  );
  await here?.syncAuth({ mode: 'register', ...account });
  await there?.syncAuth({ mode: 'login', ...account });
  await here?.setAppearance({ preferences: { theme: 'cosmos' } });
  // The order matters: the first computer has to publish its theme before the second one fetches.
  await here?.syncRunAuto();
  await there?.syncRunAuto();
  expect(await there?.getState()).toMatchObject({ appearance: { theme: 'cosmos' } });
  expect(service.malformed).toEqual([]);
});

test('a mailbox connected elsewhere while the computer slept is shown when it wakes', async () => {
  const service = createSyncService();
  await using computer = await openTestArchive();
  const { operations, resume, stop } = controllerOn(computer, vaultInMemory(), service);
  await operations.syncAuth({ mode: 'register', ...account });
  connectMailbox(service.user(account.email), { provider: 'custom', email: 'studio@example.org' });
  // Nothing was started here, so the mailbox can't arrive through a background loop; resume()
  // itself has to refresh the connected mailboxes.
  await resume();
  expect(await operations.getState()).toMatchObject({ accounts: [{ email: 'studio@example.org' }] });
  await stop();
});
