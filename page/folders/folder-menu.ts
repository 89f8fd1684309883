/*
 * Builds the context menu of a folder row from what the folder permits. Each entry either calls
 * one of the given actions or is left out, so the menu has no disabled entries. A node that the
 * server doesn't list gets only the appearance entry, since the others need a real folder.
 */
import { FolderInput, FolderPlus, ListFilter, Palette, Pencil, Trash2 } from 'lucide-react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { isProtectedFolder } from '../../shared/mail/folder-changes.ts';
import type { ContextMenuAction } from '../kit/overlays/context-menu.tsx';
import type { MoveDestination } from '../workspace/dialog-requests.ts';
import { canCreateSubfolder, type FolderNode, isMovableFolder } from './folder-nodes.ts';

export type FolderActions = {
  onCreate: (parent?: MailFolder) => void;
  /**
   * Takes a path instead of a folder, because nodes without a folder can have a mark too.
   */
  onEditAppearance: (path: string, appearance: Badge, inherited: Badge) => void;
  onRename: (folder: MailFolder) => void;
  onDelete: (folder: MailFolder) => void;
  /** Returns false if the user cancelled the move. */
  onMove: (folder: MailFolder, parentPath?: string) => Promise<boolean | void>;
  /**
   * Opens the choice of a destination, whereas `onMove` carries out a move whose destination is
   * known.
   */
  onChooseMove: (folder: MailFolder, destinations: MoveDestination[]) => void;
  onRules: (folder: MailFolder) => void;
};

/**
 * `own` is set on the folder itself, `inherited` comes from the folders above it. They stay
 * separate so that the dialog can say what a reset would lead to.
 */
type Marks = { own: Badge; inherited: Badge };

export function folderMenuActions(
  node: FolderNode,
  { own, inherited }: Marks,
  actions: FolderActions,
  chooseMove: (node: FolderNode) => void,
): ContextMenuAction[] {
  const { folder, path } = node;
  const { onEditAppearance, onRules, onCreate, onRename, onDelete } = actions;
  // Renaming and deleting share this check. Keeping the folder in a constant of its own also lets
  // the callbacks below use it without testing for undefined again.
  const changeable = folder && !isProtectedFolder(folder) ? folder : undefined;
  const menu: (ContextMenuAction | undefined)[] = [
    { label: 'Оформление папки', icon: Palette, run: () => onEditAppearance(path, own, inherited) },
    folder && folder.selectable !== false
      ? { label: 'Правила', icon: ListFilter, run: () => onRules(folder) }
      : undefined,
    folder && canCreateSubfolder(folder)
      ? { label: 'Создать подпапку', icon: FolderPlus, run: () => onCreate(folder) }
      : undefined,
    changeable && { label: 'Переименовать папку', icon: Pencil, run: () => onRename(changeable) },
    isMovableFolder(node)
      ? { label: 'Переместить папку', icon: FolderInput, run: () => chooseMove(node) }
      : undefined,
    changeable && {
      label: 'Удалить папку',
      icon: Trash2,
      destructive: true,
      run: () => onDelete(changeable),
    },
  ];
  // Conditions that fail leave undefined in the list. Removing these entries keeps the order of
  // the others.
  return menu.filter((action) => action !== undefined);
}
