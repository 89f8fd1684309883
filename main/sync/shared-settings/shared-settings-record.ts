import type { WorkspaceProjection } from '../settings/synced-settings.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** What this computer and the document on the sync service last agreed on. */
    workspaceSync?: SharedSettingsRecord;
    sharedSettingsUnanswered?: UnansweredWrites;
  }
}

/** What this computer and the service last agreed on. */
export type SharedSettingsRecord = {
  ownerId: string;
  applied: WorkspaceProjection;
  /** The account that each mailbox in there had here. One that was removed and is back has agreed on nothing yet. */
  accounts?: Record<string, string>;
  /** The service's document was at least as new as this. */
  revision?: number;
  /** The marks of all writes that had led to the document, the newest last. */
  lineage?: string[];
  dataGeneration?: string;
  /** Groups that stay on this computer. */
  localGroupIds?: string[];
};

/**
 * Writes to the service that may have arrived without an answer, the newest last. Once one has, what this computer had then
 * is what both sides agreed on: all else in it was a change of somebody else.
 */
export type UnansweredWrites = { writes: { mark: string; own: WorkspaceProjection }[] };
