import { type MailFolder, samePath } from '../../shared/mail/folder.ts';

const ROLES: Readonly<Record<string, string>> = {
  Sent: '\\Sent',
  Archive: '\\Archive',
  Trash: '\\Trash',
  Junk: '\\Junk',
  Drafts: '\\Drafts',
};

/** The path behind a folder's name as the page uses it: a role such as "Trash", or a path. */
export function folderPathFor(folders: readonly MailFolder[], name: string, exact = false): string {
  if (exact || name === 'INBOX') return name;
  const role = name === 'Spam' ? 'Junk' : name;
  const specialUse = ROLES[role];
  const byRole = folders.find((folder) => specialUse !== undefined && folder.specialUse === specialUse);
  // A server that keeps all mail in one folder archives by leaving a message only there.
  const allMail = role === 'Archive' ? folders.find((folder) => folder.specialUse === '\\All') : undefined;
  return (byRole ?? allMail ?? folders.find((folder) => samePath(folder.path, name)))?.path ?? name;
}

export function folderRoleOf(folders: readonly MailFolder[], path: string): string | undefined {
  return folders.find((folder) => samePath(folder.path, path))?.specialUse ?? ROLES[path];
}
