import type { JsonRecord } from '../../../shared/records.ts';
import type { Agreement } from '../settings/compare.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    workspaceSync?: SharedSettingsRecord;
    sharedSettingsUnanswered?: UnansweredWrites;
  }
}

export type SharedSettingsRecord = {
  ownerId: string;
  /** The settings of the last agreement, as earlier versions stored them. */
  applied?: JsonRecord;
  agreed?: Agreement;
  /** Connection id to account id. A removed mailbox gets a new account id, and so has no agreement. */
  accounts?: Record<string, string>;
  revision?: number;
  /** The marks of all writes up to that revision, the newest last. */
  lineage?: string[];
  dataGeneration?: string;
};

/** Writes that may have arrived without an answer, the newest last. If one did, `agreed` counts. */
export type UnansweredWrites = { writes: { mark: string; agreed: Agreement }[] };
