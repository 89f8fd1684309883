import type { ArchiveFolderState } from './archive-folder-state.ts';
import type { MailArchive } from './mail-archive.ts';

type SharedOperations =
  | 'getFolders'
  | 'get'
  | 'openRaw'
  | 'openRawWithSize'
  | 'put'
  | 'listPage'
  | 'findThreadCounts'
  | 'applyMessageChanges';

/** The archives of all mailboxes as one: each folder is read and changed where its usable copy is. */
export type MailArchiveAccess = Pick<MailArchive, SharedOperations> & {
  /**
   * The state of the folder's copy. With only one archive there is no choice between copies and `uidValidity` is not
   * looked at, so callers compare it themselves.
   */
  getFolder(accountId: string, path: string, uidValidity?: string): Promise<ArchiveFolderState | null>;
};
