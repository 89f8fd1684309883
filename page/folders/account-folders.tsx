/*
 * Shows the folder tree of the selected account beside the mail, and only there: without an
 * account, or outside the desktop view, nothing is drawn. The outer component reads the whole
 * workspace state and reduces it to a few props, and a memoised inner component turns these into a
 * tree with handlers for opening, dropping and editing. Folders are displayed in a sidebar form,
 * while commands go back to the workspace with the account id attached. Handlers read the current
 * state when they run, so they don't depend on the state of the last drawing.
 */
import { memo } from 'react';
import { selectedAccountFolders } from '../model/known-folders.ts';
import { sidebarFolders } from '../model/sidebar-folders.ts';
import { type RealStandardFolderId, resolveDefaultFolders } from '../model/standard-folders.ts';
import { useWorkspace, type Workspace } from '../workspace/workspace.ts';
import type { FolderActions } from './folder-menu.ts';
import type { FolderMarks } from './folder-nodes.ts';
import { FolderTree, type FolderTreeProps } from './folder-tree.tsx';

/**
 * One shared object, so that an account without marks passes the same value on each drawing and
 * the memoised tree sees no change.
 */
const NO_MARKS: FolderMarks = {};

export function AccountFolders() {
  const { workspace, state, view } = useWorkspace();
  const { scope, snapshot, inboxUnread, globalSearch, exactFolder, folder } = state;
  const { accountId } = scope;
  if (!accountId || !view.desktop) return null;
  const folders = selectedAccountFolders(state);
  const resolved = resolveDefaultFolders(folders);
  // With `exactFolder` the state already holds a path. Otherwise it holds a standard folder's id,
  // which has to be looked up, and the result is undefined if the account has no such folder.
  const openPath = exactFolder ? folder : resolved.get(folder as RealStandardFolderId)?.path;
  return (
    <TreeOfAccount
      key={accountId}
      workspace={workspace}
      accountId={accountId}
      folders={sidebarFolders(folders, inboxUnread[accountId])}
      appearances={snapshot.folderAppearances[accountId] ?? NO_MARKS}
      selectedPath={globalSearch || view.activeSearch ? undefined : openPath}
      dropTarget={state.dropTarget}
    />
  );
}

type TreeProps = Pick<FolderTreeProps, 'folders' | 'appearances' | 'selectedPath'> & {
  workspace: Workspace;
  accountId: string;
  /**
   * The folder under the dragged messages. The tree reads it from the workspace, so it must be drawn again when this
   * changes.
   */
  dropTarget: string | undefined;
};

/** Memoised, because there may be hundreds of folders and the workspace changes with every key press. */
const TreeOfAccount = memo(function TreeOfAccount(props: TreeProps) {
  // `dropTarget` is taken out here because it exists only to make the memo comparison fail.
  // `FolderTree` must not receive it.
  const { workspace, accountId, dropTarget: _, ...shown } = props;
  const resolved = resolveDefaultFolders(shown.folders);
  return (
    <FolderTree
      {...shown}
      onOpen={(path) => {
        // A path that belongs to a standard folder is opened by its id, the others as exact paths.
        // The selected path above resolves both forms back to a path.
        const standard = [...resolved].find(([, known]) => known.path === path);
        if (standard) workspace.openFolder(standard[0]);
        else workspace.openFolder(path, true);
      }}
      actions={folderActions(workspace, accountId)}
      messageDropBindings={(path) => workspace.messages.messageDropTarget(path, accountId)}
    />
  );
});

function folderActions({ openModal, folders, get }: Workspace, accountId: string): FolderActions {
  // The tree shows standard folders under Russian names, but the dialogs need the server's name.
  const real = (path: string) => selectedAccountFolders(get()).find((folder) => folder.path === path);
  return {
    onCreate: (parent) => openModal('folder', { kind: 'create', accountId, ...(parent && { parent }) }),
    // The dialog starts from the name it is given, so a displayed name would be offered for
    // editing. If the folder has left the list, the displayed one is used.
    onRename: (folder) =>
      openModal('folder', { kind: 'rename', accountId, folder: real(folder.path) ?? folder }),
    onDelete: (folder) => openModal('folder', { kind: 'delete', accountId, folder }),
    onMove: (folder, parentPath) => folders.moveFolder(accountId, folder, parentPath),
    onChooseMove: (folder, destinations) =>
      openModal('folder', { kind: 'move', accountId, folder, destinations }),
    onRules: ({ path, specialUse }) => {
      const initialDestination = { accountId, path, spam: specialUse === '\\Junk' };
      openModal('rules', { initialDestination });
    },
    onEditAppearance: (path, appearance, inheritedAppearance) =>
      openModal('folderAppearance', { accountId, path, appearance, inheritedAppearance }),
  };
}
