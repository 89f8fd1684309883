import type { DraftImportAction, DraftImportItem } from './operations.ts';

/** The maximum number of drafts in one file. */
export const MAX_TRANSFER_DRAFTS = 256;

/** The possible actions for a draft in the file; the user can also leave it out. */
export const DRAFT_IMPORT_ACTIONS: Record<DraftImportItem['status'], readonly DraftImportAction[]> = {
  unavailable: [],
  protected: ['copy'],
  conflict: ['replace', 'copy'],
  new: ['import'],
};
