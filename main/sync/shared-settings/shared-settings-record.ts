import type { WorkspaceProjection } from '../settings/synced-settings.ts';
import type { Written } from '../settings/three-way.ts';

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

/** Writes to the service that may have arrived without an answer, the newest last. */
export type UnansweredWrites = { ownerId: string; writes: readonly Written<WorkspaceProjection>[] };
