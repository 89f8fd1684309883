import type { Badge } from '../accounts/badge.ts';

export type MailFolder = {
  path: string;
  name: string;
  /** "\\Junk" also for the folder that the account uses as spam without the server's flag. */
  specialUse: string | null;
  /** Empty for a flat hierarchy, absent when the server reported none. */
  delimiter?: string;
  parentPath?: string;
  protected?: boolean;
  canCreateChild?: boolean;
  /** False marks a folder that cannot hold mail; absent means it can. */
  selectable?: boolean;
  total?: number;
  unread?: number;
};

/** What a rename or a move did to a folder and everything below it, the folder itself first. */
export type FolderPathChange = {
  path: string;
  previousPath: string;
  renamedPaths: { path: string; previousPath: string }[];
  delimiter: string;
};

/** Folder path to its mark, per account id. */
export type FolderAppearances = Record<string, Record<string, Badge>>;
