import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createSecretsInMemory } from '../tests/secrets-in-memory.ts';
import { openTestArchive } from '../tests/test-archive.ts';
import { createController } from './controller.ts';
import type { VaultData } from './profile/vault-data.ts';
import { createOfflineMail } from './services/archive/offline-mail.ts';
import { createDraftAttachmentStore } from './services/compose/draft-attachments.ts';

afterEach(() => {
  vi.useRealTimers();
});

test('while the keyring stays locked only the page asks for it, and the background work follows once it opens', async () => {
  await using test = await openTestArchive();
  const { archive, directory } = test;
  const stored: { document: VaultData } = { document: { accounts: [], archivePendingRemovals: ['gone'] } };
  let isLocked = true;
  const read = vi.fn(async () => {
    if (isLocked) throw new Error('The keyring is locked');
    return stored.document;
  });
  const controller = createController({
    vault: {
      read,
      exists: async () => true,
      async write(document) {
        stored.document = document;
        return { ok: true };
      },
      clear: async () => {},
    },
    draftAttachments: createDraftAttachmentStore(join(directory, 'draft-attachments')),
    archive,
    offlineMail: createOfflineMail({
      file: join(directory, 'offline.vault'),
      secrets: createSecretsInMemory(),
    }),
    version: '1.0.0',
    dialogs: { open: async () => [], save: async () => undefined },
    clipboard: { writeText: async () => {} },
    openAddress: async () => {},
    oauthEnv: {},
    accountsChanged: () => {},
    archiveChanged: () => {},
  });
  const { getState } = controller.operations;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  controller.start();
  await expect(getState?.()).rejects.toThrow('locked');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(read).toHaveBeenCalledTimes(1);

  vi.useRealTimers();
  isLocked = false;
  await getState?.();
  await expect.poll(() => stored.document.archivePendingRemovals).toEqual([]);
  await controller.stop();
});
