import { FolderInput, FolderPlus, ListFilter, Palette, Pencil, Trash2 } from 'lucide-react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { ContextMenuAction } from '../kit/context-menu.tsx';
import { canCreateSubfolder, type FolderNode, isMovableFolder, isProtectedFolder } from './folder-nodes.ts';
import type { FolderActions } from './folder-tree.tsx';

type Marks = { own: Badge; inherited: Badge };

/** What can be done with a folder, as its menu lists it. */
export function folderMenuActions(
  node: FolderNode,
  { own, inherited }: Marks,
  actions: FolderActions,
  chooseMove: (node: FolderNode) => void,
): ContextMenuAction[] {
  const { folder, path } = node;
  const { onEditAppearance, onRules, onCreate, onRename, onChooseMove, onDelete } = actions;
  const changeable = folder && !isProtectedFolder(folder) ? folder : undefined;
  const menu: (ContextMenuAction | undefined)[] = [
    onEditAppearance && {
      label: 'Оформление папки',
      icon: Palette,
      run: () => onEditAppearance(path, own, inherited),
    },
    folder && folder.selectable !== false && onRules
      ? { label: 'Правила', icon: ListFilter, run: () => onRules(folder) }
      : undefined,
    folder && canCreateSubfolder(folder) && onCreate
      ? { label: 'Создать подпапку', icon: FolderPlus, run: () => onCreate(folder) }
      : undefined,
    changeable && onRename && { label: 'Переименовать папку', icon: Pencil, run: () => onRename(changeable) },
    isMovableFolder(node) && onChooseMove
      ? { label: 'Переместить папку', icon: FolderInput, run: () => chooseMove(node) }
      : undefined,
    changeable &&
      onDelete && {
        label: 'Удалить папку',
        icon: Trash2,
        destructive: true,
        run: () => onDelete(changeable),
      },
  ];
  return menu.filter((action) => action !== undefined);
}
