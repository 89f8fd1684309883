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
  /** The connection ids of the mailboxes whose settings are in the document. */
  mailboxes?: string[];
  revision?: number;
  /** The marks of all writes up to that revision, the newest last. */
  lineage?: string[];
  dataGeneration?: string;
};

/** Writes that may have arrived without an answer, the newest last. If one did, `agreed` counts. */
export type UnansweredWrites = { writes: { mark: string; agreed: Agreement }[] };
