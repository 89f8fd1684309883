/*
 * Draws a folder's icon: its emoji if it has one, otherwise the icon of its standard role or a
 * plain folder, tinted with the mark's colour.
 */
import {
  Archive,
  FilePenLine,
  Folder,
  Inbox,
  type LucideIcon,
  OctagonAlert,
  Send,
  Star,
  Trash2,
} from 'lucide-react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { type StandardFolderId, standardFolderAt } from '../model/standard-folders.ts';

/**
 * The `Record` type demands an icon for each standard id, so adding an id fails type checking
 * until its icon is added.
 */
export const STANDARD_FOLDER_ICONS: Record<StandardFolderId, LucideIcon> = {
  INBOX: Inbox,
  starred: Star,
  Sent: Send,
  drafts: FilePenLine,
  Archive,
  Trash: Trash2,
  Junk: OctagonAlert,
};

type Props = { folder: MailFolder | undefined; mark: Badge };

export function FolderIcon({ folder, mark }: Props) {
  // An emoji takes precedence, and the mark's colour is then not used.
  if (mark.emoji) {
    return (
      <span className="folder-emoji" aria-hidden="true">
        {mark.emoji}
      </span>
    );
  }
  // Tree nodes that the server doesn't list have no folder and get the plain icon.
  const standard = folder && standardFolderAt(folder.path, folder.specialUse);
  const Icon = standard ? STANDARD_FOLDER_ICONS[standard.id] : Folder;
  return <Icon style={mark.color ? { color: mark.color } : undefined} aria-hidden="true" />;
}
