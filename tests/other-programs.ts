import type { ProfileStore } from '../main/profile/profile-document.ts';
import { decryptRemoteVault, encryptedRemoteVault } from '../main/sync/server-copy/server-copy.ts';
import { openSharedDocument, sealSharedDocument } from '../main/sync/shared-settings/sealed-settings.ts';
import type { JsonRecord } from '../shared/records.ts';
import { serverCopy } from './sync-service/server-copy.ts';
import type { SyncService } from './sync-service/sync-service.ts';
import { workspaceDocument } from './sync-service/workspace-document.ts';

const EMAIL = 'anna@example.org';
type Computer = Pick<ProfileStore, 'load'>;

/**
 * Changes the settings that all clients share, as the browser or another version of the program would. If `change`
 * returns false, nothing is written.
 */
export async function editDocument(
  service: SyncService,
  { load }: Computer,
  change: (document: JsonRecord) => unknown,
): Promise<void> {
  const { sync = {} } = await load();
  const record = workspaceDocument(service.user(EMAIL));
  const document = await openSharedDocument(record, sync);
  if (change(document) === false) return;
  const revision = record.revision + 1;
  Object.assign(record, { revision, payload: await sealSharedDocument(document, sync, revision) });
}

/** Changes the encrypted copy of accounts and settings, as another version of the program would. */
export async function editCopy(
  service: SyncService,
  { load }: Computer,
  change: (copy: JsonRecord) => unknown,
): Promise<void> {
  const { vaultKey = '' } = (await load()).sync ?? {};
  const record = serverCopy(service.user(EMAIL));
  if (record.payload === null) return;
  const copy = await decryptRemoteVault(record.payload, vaultKey);
  if (change(copy) === false) return;
  const payload = await encryptedRemoteVault(copy, vaultKey);
  Object.assign(record, { revision: record.revision + 1, payload });
}
