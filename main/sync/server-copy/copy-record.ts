import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, NOTHING } from '../settings/agreement.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** It stays after a sign-out, so that the next sign-in recognises what was changed here meanwhile. */
    syncedCopy?: CopyRecord;
  }
}

/** What this computer and the server copy last agreed on. For accounts the hashes stand under their addresses. */
export type CopyAgreement = { accounts: Agreement; settings: Agreement };
export const NEVER_AGREED: CopyAgreement = { accounts: NOTHING, settings: NOTHING };

/** The last agreement with the server copy, and the state that the copy had then. */
export type CopyRecord = {
  agreed?: CopyAgreement;
  revision?: number;
  /** The seals of all copies up to that revision, the newest last. */
  lineage?: string[];
  dataGeneration?: string | undefined;
  /** Copies that may have arrived without an answer, the newest last. If one did, its agreement counts. */
  written?: (CopyAgreement & { seal: string })[];
};

export function noteAgreement(
  profile: ProfileDocument,
  { revision, lineage }: { revision: number; lineage: string[] },
  agreed: CopyAgreement,
): void {
  const { sync } = profile;
  if (!sync) return;
  Object.assign(sync, { revision, remoteNeedsPull: false, lastSynced: new Date().toISOString() });
  profile.syncedCopy = { agreed, revision, lineage, dataGeneration: sync.dataGeneration };
  if (sync.auto) sync.auto = { status: 'ready' };
}
