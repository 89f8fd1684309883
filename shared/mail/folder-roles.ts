import { type MailFolder, samePath } from './folder.ts';

/**
 * The folders that a mailbox has for one purpose, as the page and every request name them, and the roles that servers mark
 * them with. The fittest role comes first: where one folder holds all mail, that is the archive.
 */
const ROLES = {
  Sent: ['\\Sent'],
  Archive: ['\\Archive', '\\All'],
  Trash: ['\\Trash'],
  Junk: ['\\Junk'],
  Drafts: ['\\Drafts'],
} as const;
type MarkedFolder = { specialUse?: string | null | undefined };
export type StandardFolderName = keyof typeof ROLES;
export const STANDARD_FOLDERS = Object.keys(ROLES) as StandardFolderName[];

/** The standard folder that is meant by a name in any letter case. */
export function standardName(name: string): StandardFolderName | undefined {
  const word = name.toLowerCase();
  return STANDARD_FOLDERS.find((known) => known.toLowerCase() === (word === 'spam' ? 'junk' : word));
}

export function roleNamed(name: string): string | undefined {
  return STANDARD_FOLDERS.includes(name as StandardFolderName)
    ? ROLES[name as StandardFolderName][0]
    : undefined;
}

/** The folder that a mailbox has for a purpose: by its role, or by its name where none has the role. */
export function findStandardFolder<Folder extends Pick<MailFolder, 'path' | 'selectable'> & MarkedFolder>(
  folders: readonly Folder[],
  name: StandardFolderName,
): Folder | undefined {
  // Some servers file the years below a folder "Archives" that takes no letters itself.
  const usable = folders.filter(({ selectable }) => selectable !== false);
  const marked = ROLES[name].map((role) => usable.find(({ specialUse }) => specialUse === role));
  return (
    marked.find((folder) => folder !== undefined) ?? usable.find(({ path }) => standardName(path) === name)
  );
}

/** The purpose of a folder: by its role, or by its name where it has none. */
export function purposeOf({
  path,
  specialUse,
}: { path: string } & MarkedFolder): StandardFolderName | undefined {
  if (!specialUse) return standardName(path);
  return STANDARD_FOLDERS.find((name) => ROLES[name].some((role) => role === specialUse));
}

/** The role of a folder. As long as those of its mailbox are not known, its name tells. */
export function folderRoleOf(folders: readonly MailFolder[], path: string): string | undefined {
  return folders.find((folder) => samePath(folder.path, path))?.specialUse ?? roleNamed(path);
}

/** What lies there belongs to no conversation of other folders. */
export function isApart(role: string | null | undefined): boolean {
  return role === '\\Drafts' || role === '\\Junk' || role === '\\Trash';
}
