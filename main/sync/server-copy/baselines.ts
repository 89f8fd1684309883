import type { MailAccount } from '../../../shared/accounts/account.ts';
import { withoutAbsent } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { hasBegunAnew, withNext } from '../lineage.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { alike } from '../settings/agreement.ts';
import { valuesOf } from '../settings/stored-settings.ts';
import type { Values } from '../settings/values.ts';
import { type AutoSyncState, fingerprints } from './account-auto-sync.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    syncBaselines?: KeptBaselines;
    /** The seals of the server copies that this computer has agreed with, the newest last. */
    syncCopiesSeen?: string[];
  }
}

/** The state that this computer and the server copy last agreed on. Empty if they have never met. */
export type Baselines = Pick<AutoSyncState, 'base' | 'settingsBase' | 'published'>;

type KeptBaselines = Baselines & {
  ownerId: string;
  dataGeneration?: string;
  revision?: number;
};

/** Older services have no user ids. */
const ownerOf = ({ userId, email }: SyncSession) => userId ?? email;

/** Keeps the baselines, so that the next sign-in recognises mailboxes that were changed here meanwhile. */
export function keepBaselines(profile: ProfileDocument, session: SyncSession): void {
  const { auto, dataGeneration, revision } = session;
  const ownerId = ownerOf(session);
  if (!ownerId || !auto?.base) return;
  const { base, settingsBase, published } = auto;
  profile.syncBaselines = {
    base,
    ownerId,
    ...withoutAbsent({ settingsBase, published, dataGeneration, revision }),
  };
}

/** Starts automatic sync, from kept baselines if possible. The session's `revision` must be the server copy's. */
export function startAuto(profile: ProfileDocument): void {
  const { sync, workspaceSync, syncBaselines } = profile;
  if (!sync) return;
  const { userId, dataGeneration, revision = 0 } = sync;
  const kept = syncBaselines?.ownerId === ownerOf(sync) ? syncBaselines : undefined;
  const shared = workspaceSync?.ownerId === userId ? workspaceSync : undefined;
  const known = {
    dataGeneration: kept?.dataGeneration ?? shared?.dataGeneration,
    revision: kept?.revision ?? 0,
  };
  const isAnew = hasBegunAnew(known, { dataGeneration, revision });
  const { base, settingsBase, published } = isAnew ? resetBaselines(profile) : (kept ?? {});
  sync.auto = { status: 'ready', ...withoutAbsent({ base, settingsBase, published }) };
}

/** The service's data were reset: its version wins, and local settings are published once they are changed. */
function resetBaselines(profile: ProfileDocument): Baselines {
  delete profile.syncCopiesSeen;
  const { base, settingsBase } = agreedBaselines(profile.accounts, valuesOf(profile));
  return {
    base: { ...base, remote: {} },
    settingsBase: { ...settingsBase, remote: {} },
    published: true,
  };
}

/** After a reset, settings that were taken from the shared document are no changes of this computer. */
export function renewSettingsBase(profile: ProfileDocument): void {
  const { settingsBase } = profile.sync?.auto ?? {};
  if (settingsBase) settingsBase.local = { ...alike(valuesOf(profile)).local };
}

export function agreedBaselines(accounts: readonly MailAccount[], settings: Values = new Map()) {
  const known = fingerprints(accounts);
  return { base: { local: known, remote: known }, settingsBase: alike(settings) };
}

export function noteAgreement(
  profile: ProfileDocument,
  { revision, seal }: { revision: number; seal: string | undefined },
  baselines: Baselines,
): void {
  const { sync } = profile;
  if (!sync) return;
  const lastSynced = new Date().toISOString();
  Object.assign(sync, { revision, remoteNeedsPull: false, lastSynced });
  if (seal !== undefined) profile.syncCopiesSeen = withNext(profile.syncCopiesSeen ?? [], seal);
  delete profile.syncCopiesWritten;
  if (sync.auto) sync.auto = { status: 'ready', lastSynced, ...baselines };
}
