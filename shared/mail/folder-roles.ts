import { type MailFolder, samePath } from './folder.ts';

/**
 * The standard folders, by the names used in the page and in requests, with the roles by which servers mark them. The
 * best role comes first; in a mailbox with one folder for all mail, that is the archive.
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

/** Returns the standard folder that is meant by this word, in any letter case. */
export function standardName(word: string): StandardFolderName | undefined {
  return word.toLowerCase() === 'spam' ? 'Junk' : folderNamed(word);
}

/** Returns the standard folder that has this path by itself. "Spam" is often a folder beside the real one. */
function folderNamed(path: string): StandardFolderName | undefined {
  return STANDARD_FOLDERS.find((name) => name.toLowerCase() === path.toLowerCase());
}

export function roleNamed(name: string): string | undefined {
  return STANDARD_FOLDERS.includes(name as StandardFolderName)
    ? ROLES[name as StandardFolderName][0]
    : undefined;
}

/** Finds a mailbox's standard folder by its role, or by its name if no folder has the role. */
export function findStandardFolder<Folder extends Pick<MailFolder, 'path' | 'selectable'> & MarkedFolder>(
  folders: readonly Folder[],
  name: StandardFolderName,
): Folder | undefined {
  // Some servers have a folder "Archives" that only contains folders for each year and can't hold letters.
  const usable = folders.filter(({ selectable }) => selectable !== false);
  const marked = ROLES[name].map((role) => usable.find(({ specialUse }) => specialUse === role));
  return (
    marked.find((folder) => folder !== undefined) ?? usable.find(({ path }) => folderNamed(path) === name)
  );
}

/** Returns which standard folder this is, by its role, or by its name if it has none. */
export function purposeOf({
  path,
  specialUse,
}: { path: string } & MarkedFolder): StandardFolderName | undefined {
  if (!specialUse) return folderNamed(path);
  return STANDARD_FOLDERS.find((name) => ROLES[name].some((role) => role === specialUse));
}

/** Returns a folder's role. Until the mailbox's folders are known, the role follows from the name. */
export function folderRoleOf(folders: readonly MailFolder[], path: string): string | undefined {
  return folders.find((folder) => samePath(folder.path, path))?.specialUse ?? roleNamed(path);
}

/** Returns whether the folder's messages are left out of conversations in other folders. */
export function isOutsideConversations(role: string | null | undefined): boolean {
  return role === '\\Drafts' || role === '\\Junk' || role === '\\Trash';
}
