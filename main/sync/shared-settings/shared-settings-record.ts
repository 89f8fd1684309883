import type { Agreement } from '../settings/agreement.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    workspaceSync?: SharedSettingsRecord;
    sharedSettingsUnanswered?: UnansweredWrites;
  }
}

export type SharedSettingsRecord = {
  ownerId: string;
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
