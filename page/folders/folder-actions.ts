/*
 * Carries out changes to mail folders through the desktop bridge and brings the workspace into
 * line afterwards. A change goes to the server first; then the open folder is corrected if the
 * change affected it, the state is refreshed and a toast appears. A rejected bridge call stops the
 * sequence, so neither the open folder nor the toast changes. The path comparison must come before
 * the refresh, because it resolves the open folder from the folder list still held in the state.
 */
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { selectedAccountFolders } from '../model/known-folders.ts';
import { type RealStandardFolderId, resolveDefaultFolders } from '../model/standard-folders.ts';
import type { FolderEditRequest } from '../workspace/dialog-requests.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';

/**
 * Adds the type of these actions to the workspace, so that it follows the object returned below.
 * This declares the field but does not assign it.
 */
declare module '../workspace/workspace.ts' {
  interface Workspace {
    folders: ReturnType<typeof createFolderActions>;
  }
}

export function createFolderActions(workspace: WorkspaceBase) {
  const { get, set, refreshStateSnapshot } = workspace;

  /** The real path of the open folder, if one account is selected. */
  function openPath(): string | undefined {
    const { scope, folder, exactFolder } = get();
    if (!scope.accountId) return undefined;
    if (exactFolder) return folder;
    return resolveDefaultFolders(selectedAccountFolders(get())).get(folder as RealStandardFolderId)?.path;
  }

  /** The open path relative to this folder, or undefined if another folder is open. */
  function openPathBelow(accountId: string, path: string, delimiter: string | undefined): string | undefined {
    // The same path may exist in two accounts, so the account is compared before the path.
    const open = get().scope.accountId === accountId ? openPath() : undefined;
    if (open === path) return '';
    // With 'A/B/C' open and the path 'A/B', the result is '/C'. Including the delimiter in the
    // prefix keeps 'A/Bc' from counting as a folder below 'A/B'.
    return delimiter && open?.startsWith(path + delimiter) ? open.slice(path.length) : undefined;
  }

  /** Keeps a folder open that was renamed or moved. */
  function followFolderPath(accountId: string, folder: MailFolder, newPath: string): void {
    const rest = openPathBelow(accountId, folder.path, folder.delimiter);
    // An empty `rest` means that the changed folder itself is open, so the test must be against
    // undefined, not for a falsy value.
    if (newPath === folder.path || rest === undefined) return;
    // If 'A/B' became 'X/B' while 'A/B/C' was open, this gives 'X/B' + '/C' = 'X/B/C'.
    const path = newPath + rest;
    const { globalSearch, activeSearchId, exactFolder } = get();
    // During a global search only the remembered folder is replaced, without opening it.
    if (globalSearch) set({ folder: path, exactFolder: true });
    else if (activeSearchId && exactFolder) workspace.switchFolder(path);
    else workspace.openFolder(path, true);
  }

  async function afterFolderChange(toast: string): Promise<void> {
    await workspace.reporting(refreshStateSnapshot());
    workspace.raiseReload();
    workspace.showToast(toast);
  }

  async function moveFolder(accountId: string, folder: MailFolder, parentPath?: string): Promise<void> {
    const { path } = await requireDesktopBridge().moveMailFolder({
      accountId,
      path: folder.path,
      ...(parentPath && { parentPath }),
    });
    // The new path is the one in the bridge's answer, not one put together here.
    followFolderPath(accountId, folder, path);
    await afterFolderChange('Папка перемещена');
  }

  /** Carries out the folder dialog. `value` is the new name, or the new parent's path. */
  async function submitFolderDialog(request: FolderEditRequest, value: string): Promise<void> {
    const { accountId } = request;
    // An empty value stands for the account's root, and `moveFolder` then leaves `parentPath` out
    // of the request.
    if (request.kind === 'move') return moveFolder(accountId, request.folder, value);
    if (request.kind === 'create') {
      const parentPath = request.parent?.path;
      const { path } = await requireDesktopBridge().createMailFolder({
        accountId,
        name: value,
        ...(parentPath && { parentPath }),
      });
      // The user may have switched accounts while the server was working. The new folder is opened
      // only if its account is still selected.
      if (get().scope.accountId === accountId) workspace.openFolder(path, true);
      return afterFolderChange('Папка создана');
    }
    const { folder } = request;
    if (request.kind === 'rename') {
      const renamed = await requireDesktopBridge().renameMailFolder({
        accountId,
        path: folder.path,
        name: value,
      });
      followFolderPath(accountId, folder, renamed.path);
      return afterFolderChange('Папка переименована');
    }
    await requireDesktopBridge().deleteMailFolder({ accountId, path: folder.path });
    // Deleting 'A' also closes an open 'A/B', so any result but undefined, including the empty
    // string, leads to the inbox.
    if (openPathBelow(accountId, folder.path, folder.delimiter) !== undefined) workspace.openFolder('INBOX');
    await afterFolderChange('Папка удалена');
  }

  async function saveFolderAppearance(
    place: { accountId: string; path: string },
    appearance: Badge,
    base: Badge,
  ): Promise<void> {
    // `base` travels with the new mark to tell the bridge which mark the edit started from.
    await requireDesktopBridge().setMailFolderAppearance({ ...place, ...appearance, base });
    await refreshStateSnapshot();
    workspace.showToast('Оформление папки сохранено');
  }

  return { moveFolder, submitFolderDialog, saveFolderAppearance };
}
