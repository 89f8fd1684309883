import { Folder } from 'lucide-react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { DEFAULT_FOLDERS } from '../model/standard-folders.ts';

type Props = { folder: MailFolder | undefined; mark: Badge };

/** The folder's emoji, else the icon of its role, in its colour. */
export function FolderIcon({ folder, mark }: Props) {
  if (mark.emoji) {
    return (
      <span className="folder-emoji" aria-hidden="true">
        {mark.emoji}
      </span>
    );
  }
  const Icon = roleIcon(folder) ?? Folder;
  return <Icon style={mark.color ? { color: mark.color } : undefined} aria-hidden="true" />;
}

function roleIcon(folder: MailFolder | undefined) {
  if (!folder) return undefined;
  const role = (folder.specialUse?.replace(/^\\/, '') ?? folder.path).toLowerCase();
  const id = role === 'all' ? 'archive' : role;
  return DEFAULT_FOLDERS.find((standard) => standard.id.toLowerCase() === id)?.icon;
}
