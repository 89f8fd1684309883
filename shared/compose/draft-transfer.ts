import type { DraftImportAction, DraftImportItem } from './operations.ts';

/** How many drafts one file takes along. */
export const MAX_TRANSFER_DRAFTS = 256;

/** What can be done with a draft of the file besides leaving it there. */
export const DRAFT_IMPORT_ACTIONS: Record<DraftImportItem['status'], readonly DraftImportAction[]> = {
  unavailable: [],
  protected: ['copy'],
  conflict: ['replace', 'copy'],
  new: ['import'],
};
