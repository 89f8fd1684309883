import { type MailFolder, samePath } from '../../shared/mail/folder.ts';

/** The roles of folders that the page names in English, for mailboxes whose folders are not known yet. */
const ROLES: Readonly<Record<string, string>> = {
  Sent: '\\Sent',
  Archive: '\\Archive',
  Trash: '\\Trash',
  Junk: '\\Junk',
  Drafts: '\\Drafts',
};

export function folderRoleOf(folders: readonly MailFolder[], path: string): string | undefined {
  return folders.find((folder) => samePath(folder.path, path))?.specialUse ?? ROLES[path];
}
