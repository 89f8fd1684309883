import type { ArchiveAccountStatus } from '../../shared/archive/operations.ts';

/** Returns whether all letters of an account are stored here. `folders` is 0 until the download has listed the folders. */
export const isWholeCopy = ({ folders, completedFolders }: ArchiveAccountStatus) =>
  folders > 0 && folders === completedFolders;
