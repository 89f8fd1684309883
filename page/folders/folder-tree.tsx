import { Folder } from 'lucide-react';
import type { DragEventHandler } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MoveDestination } from '../workspace/dialog-requests.ts';
import { FolderCounts } from './folder-counts.tsx';

/** What makes an element take dragged messages. */
export type MessageDropBindings = {
  'data-drop-active': true | undefined;
  onDragOver: DragEventHandler;
  onDragLeave: DragEventHandler;
  onDrop: DragEventHandler;
};

/** A missing action isn't offered. */
export type FolderActions = {
  onCreate?: (parent?: MailFolder) => void;
  onEditAppearance?: (path: string, appearance: Badge, inherited: Badge) => void;
  onRename?: (folder: MailFolder) => void;
  onDelete?: (folder: MailFolder) => void;
  /** Answers false when the move was abandoned. */
  onMove?: (folder: MailFolder, parentPath?: string) => Promise<boolean | void>;
  onChooseMove?: (folder: MailFolder, destinations: MoveDestination[]) => void;
  onRules?: (folder: MailFolder) => void;
};

export type FolderTreeProps = {
  folders: readonly MailFolder[];
  appearances: Readonly<Record<string, Badge>>;
  selectedPath: string | undefined;
  onOpen: (path: string) => void;
  actions: FolderActions;
  messageDropBindings: ((path: string) => MessageDropBindings) | undefined;
};

export function FolderTree({ folders, selectedPath, onOpen, messageDropBindings }: FolderTreeProps) {
  return (
    <section aria-label="Папки аккаунта">
      {folders.map((folder) => (
        <button
          key={folder.path}
          type="button"
          className="folder-entry"
          title={folder.path}
          aria-current={folder.path === selectedPath ? 'page' : undefined}
          disabled={folder.selectable === false}
          onClick={() => onOpen(folder.path)}
          {...messageDropBindings?.(folder.path)}
        >
          <Folder />
          <span className="ellipsis">{folder.name}</span>
          <FolderCounts total={folder.total} unread={folder.unread} />
        </button>
      ))}
    </section>
  );
}
