import { CloudCheck, CloudOff, PenLine, RotateCw } from 'lucide-react';
import { PaneResizeHandle } from '../accounts/pane-resize-handle.tsx';
import { FolderCounts } from '../folders/folder-counts.tsx';
import { FolderTree } from '../folders/folder-tree.tsx';
import { formatListDate } from '../kit/format.ts';
import { selectedAccountFolders } from '../messages/message-place.ts';
import { DEFAULT_FOLDERS, resolveDefaultFolders, type StandardFolder } from '../messages/standard-folders.ts';
import { SHORTCUT_MODIFIER_LABEL } from './constants.ts';
import { inboxUnreadTotal, sidebarFolders } from './sidebar-folders.ts';
import { useWorkspace } from './workspace.ts';

export function FolderSidebar() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, scope } = state;
  const folders = selectedAccountFolders(state);
  const resolved = resolveDefaultFolders(folders);
  const standard = DEFAULT_FOLDERS.filter(({ id }) => !resolved.has(id as never));
  const [major, minor] = snapshot.version.split('.');
  const loadError = state.folderList?.accountId === scope.accountId ? state.folderList?.error : undefined;
  return (
    <aside
      id="folder-sidebar"
      className="folder-sidebar"
      aria-label="Папки"
      data-pane="folders"
      data-open={state.foldersPaneOpen || undefined}
    >
      <p className="product-name">
        Velmora <b>Mail</b>
        <small>{`${major}.${minor}`}</small>
      </p>
      <button
        type="button"
        className="button primary compose-button"
        aria-label="Написать письмо"
        title={`Написать письмо · ${SHORTCUT_MODIFIER_LABEL}+N`}
        onClick={workspace.startCompose}
      >
        <PenLine />
        Написать
        <kbd>{SHORTCUT_MODIFIER_LABEL} N</kbd>
      </button>
      <p className="section-label">ПОЧТА</p>
      <nav className="folder-navigation" aria-label="Почтовые папки">
        {standard.map((folder) => (
          <StandardFolderEntry key={folder.id} {...folder} />
        ))}
        {scope.accountId && !state.demo && folders.length > 0 && (
          <FolderTree
            key={scope.accountId}
            folders={sidebarFolders(folders, state.inboxUnread[scope.accountId])}
            appearances={snapshot.folderAppearances[scope.accountId] ?? {}}
            selectedPath={
              state.globalSearch || view.activeSearch
                ? undefined
                : state.exactFolder
                  ? state.folder
                  : resolved.get(state.folder as never)?.path
            }
            onOpen={(path) => {
              const known = [...resolved].find(([, folder]) => folder.path === path);
              if (known) workspace.openFolder(known[0]);
              else workspace.openFolder(path, true);
            }}
            actions={{}}
            messageDropBindings={undefined}
          />
        )}
        {loadError && (
          <button
            type="button"
            className="folder-entry"
            title={loadError}
            onClick={() => workspace.set({ folderReload: state.folderReload + 1 })}
          >
            <RotateCw />
            Повторить загрузку папок
          </button>
        )}
      </nav>
      <SyncStatus />
      <PaneResizeHandle pane="folders" controls="folder-sidebar" />
    </aside>
  );
}

function StandardFolderEntry({ id, label, icon: Icon }: StandardFolder) {
  const { workspace, state, view } = useWorkspace();
  const current = !state.globalSearch && !view.activeSearch && !state.exactFolder && state.folder === id;
  const unread = id === 'INBOX' ? inboxUnreadTotal(state, view) : 0;
  return (
    <button
      type="button"
      className="folder-entry"
      aria-label={label}
      aria-current={current ? 'page' : undefined}
      onClick={() => workspace.openFolder(id)}
    >
      <Icon />
      <span className="ellipsis">{label}</span>
      {unread > 0 && <FolderCounts unread={unread} />}
      {id === 'drafts' && view.drafts.length > 0 && <FolderCounts total={view.drafts.length} />}
    </button>
  );
}

function SyncStatus() {
  const { workspace, state } = useWorkspace();
  const { connected, lastSynced } = state.snapshot.sync;
  const shown = connected && !state.demo;
  return (
    <footer className="sidebar-foot">
      <button type="button" className="sync-status" onClick={() => workspace.openSettings('sync')}>
        {shown ? <CloudCheck /> : <CloudOff />}
        <span>
          {shown ? 'Синхронизация' : 'Почта на всех устройствах'}
          <small>
            {!shown
              ? 'Настроить синхронизацию'
              : lastSynced
                ? `Обновлено ${formatListDate(lastSynced)}`
                : 'Аккаунт подключён'}
          </small>
        </span>
      </button>
      <small>Пароли защищены системой</small>
    </footer>
  );
}
