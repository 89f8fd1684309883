import { join } from 'node:path';
import { createVault, type Vault } from '../main/accounts/vault.ts';
import type { VaultData } from '../main/accounts/vault-data.ts';
import { createMailArchive } from '../main/archive/store/create-mail-archive.ts';
import { createOfflineMail } from '../main/archive/store/offline-mail.ts';
import { createDraftAttachmentStore } from '../main/compose/drafts/draft-attachments.ts';
import { createController } from '../main/controller.ts';
import type { TestArchive } from './archive/test-archive.ts';
import { createSecretsInMemory } from './secrets-in-memory.ts';
import type { SyncService } from './sync-service/sync-service.ts';

/** Puts the whole main process together, without a window. */
export function controllerOn(
  { archive, directory }: TestArchive,
  { read, write, exists = async () => true }: Pick<Vault, 'read' | 'write'> & Partial<Pick<Vault, 'exists'>>,
  service?: SyncService,
  snapshotChanged: Parameters<typeof createController>[0]['snapshotChanged'] = () => {},
) {
  const vaultAt = (name: string) =>
    createVault({ path: join(directory, `${name}.vault`), secrets: createSecretsInMemory() });
  return createController({
    vault: { read, write, exists, clear: async () => {}, removeDamaged: async () => {} },
    draftAttachments: createDraftAttachmentStore(join(directory, 'draft-attachments')),
    archive,
    gmailArchive: createMailArchive({
      directory: join(directory, 'gmail'),
      secrets: createSecretsInMemory(),
    }),
    offlineMail: createOfflineMail({
      file: join(directory, 'offline.vault'),
      secrets: createSecretsInMemory(),
    }),
    gmailIndex: ':memory:',
    calendarVault: vaultAt('calendar'),
    googleCalendar: {
      vault: vaultAt('google-calendar'),
      cacheVault: vaultAt('google-calendar-cache'),
      gmailClientIds: [],
    },
    secrets: createSecretsInMemory(),
    version: '1.0.0',
    tellsReleases: false,
    notices: {
      supported: async () => false,
      isEnding: () => false,
      showNewMail: async () => {},
      showAdvice: async () => {},
      showReminder: async () => {},
      showProductNotification: async () => {},
    },
    updates: {
      getUpdateStatus: async () => ({ version: '1.0.0', enabled: false }),
      checkForUpdate: async () => null,
      installUpdate: async () => {},
    },
    dialogs: { open: async () => [], save: async () => undefined },
    clipboard: { writeText: async () => {} },
    openAddress: async () => {},
    oauthEnv: {},
    accountsChanged: () => {},
    snapshotChanged,
    archiveChanged: () => {},
    ...(service && { syncOrigin: service.origin, fetchImpl: service.fetch }),
  });
}

export function vaultInMemory(document: VaultData = { accounts: [] }): Pick<Vault, 'read' | 'write'> {
  return {
    read: async () => document,
    async write(next) {
      document = next;
      return { ok: true };
    },
  };
}
