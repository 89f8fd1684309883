import type { ArchiveAccountStatus } from '../../shared/archive/operations.ts';

/** Whether all letters of an account are stored here. Before the download has seen the folders there are none. */
export const isWholeCopy = ({ folders, completedFolders }: ArchiveAccountStatus) =>
  folders > 0 && folders === completedFolders;
