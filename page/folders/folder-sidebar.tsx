import { CloudAlert, CloudCheck, CloudOff, PenLine, RotateCw, TriangleAlert } from 'lucide-react';
import { Fragment } from 'react';
import { MAX_SHOWN_FOLDERS } from '../../shared/mail/folder.ts';
import { formatListDate } from '../kit/format.ts';
import { SHORTCUT_MODIFIER_LABEL } from '../kit/process/platform.ts';
import { selectedAccountFolders } from '../model/known-folders.ts';
import { inboxUnreadTotal } from '../model/sidebar-folders.ts';
import {
  DEFAULT_FOLDERS,
  type RealStandardFolderId,
  resolveDefaultFolders,
  type StandardFolder,
} from '../model/standard-folders.ts';
import { unavailableReason } from '../search/saved-search-actions.ts';
import { SavedSearchList } from '../search/saved-search-list.tsx';
import { LANDMARKS } from '../workspace/landmarks.ts';
import { PaneResizeHandle } from '../workspace/pane-resize-handle.tsx';
import { offeredScreens, type ScreenEntry } from '../workspace/screen-entry.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { AccountFolders } from './account-folders.tsx';
import { FolderCounts } from './folder-counts.tsx';
import { STANDARD_FOLDER_ICONS } from './folder-icon.tsx';
import './folders.css';

type Props = {
  screens: readonly ScreenEntry[];
};

export function FolderSidebar({ screens }: Props) {
  const { workspace, state } = useWorkspace();
  const [major, minor] = state.snapshot.version.split('.');
  return (
    <aside
      id={LANDMARKS.sidebar}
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
        <StandardFolders />
        <AccountFolders />
        <MoreScreens screens={screens} />
        <RetryFolders />
        <HiddenFolders />
      </nav>
      <SyncStatus />
      <PaneResizeHandle pane="folders" controls={LANDMARKS.sidebar} />
    </aside>
  );
}

/** The standard folders that are not in the account's own tree. The saved searches stand after the first two. */
function StandardFolders() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, savedSearchWork } = state;
  const resolved = resolveDefaultFolders(selectedAccountFolders(state));
  return DEFAULT_FOLDERS.map((folder) => (
    <Fragment key={folder.id}>
      {!resolved.has(folder.id as RealStandardFolderId) && <StandardFolderEntry {...folder} />}
      {folder.id === 'starred' && snapshot.savedSearches.length > 0 && (
        <SavedSearchList
          searches={snapshot.savedSearches.map((search) => {
            const unavailable = unavailableReason(search, snapshot);
            return { id: search.id, name: search.name, ...(unavailable && { unavailable }) };
          })}
          activeId={view.activeSearch?.id}
          onOpen={workspace.search.openSavedSearch}
          onRemove={workspace.search.removeSearch}
          removingId={savedSearchWork === 'save' ? undefined : savedSearchWork}
        />
      )}
    </Fragment>
  ));
}

function StandardFolderEntry({ id, label }: StandardFolder) {
  const { workspace, state, view } = useWorkspace();
  const current = !state.globalSearch && !view.activeSearch && !state.exactFolder && state.folder === id;
  const unread = id === 'INBOX' ? inboxUnreadTotal(state, view) : 0;
  const Icon = STANDARD_FOLDER_ICONS[id];
  const takesMessages = id !== 'starred' && id !== 'drafts';
  return (
    <button
      type="button"
      className="folder-entry"
      aria-label={label}
      aria-current={current ? 'page' : undefined}
      onClick={() => workspace.openFolder(id)}
      {...(takesMessages && workspace.messages.messageDropTarget(id))}
    >
      <Icon />
      <span className="ellipsis">{label}</span>
      {unread > 0 && <FolderCounts unread={unread} />}
      {id === 'drafts' && <FolderCounts total={view.draftsInScope.length} />}
    </button>
  );
}

function MoreScreens({ screens }: Props) {
  const { workspace, state } = useWorkspace();
  return offeredScreens(screens, workspace).map(({ key, label, icon: Icon, open, trouble }) => {
    const text = trouble?.(state);
    return (
      <button key={key} type="button" className="folder-entry" title={text} onClick={() => open(workspace)}>
        <Icon />
        <span className="ellipsis">{label}</span>
        {text && <TriangleAlert className="trouble" role="img" aria-label={text} aria-hidden={false} />}
      </button>
    );
  });
}

function RetryFolders() {
  const { workspace, state } = useWorkspace();
  const { folderList, scope } = state;
  if (!folderList?.error || folderList.accountId !== scope.accountId) return null;
  return (
    <button type="button" className="folder-entry" title={folderList.error} onClick={workspace.reloadFolders}>
      <RotateCw />
      Повторить загрузку папок
    </button>
  );
}

function HiddenFolders() {
  const { state } = useWorkspace();
  if (selectedAccountFolders(state).length < MAX_SHOWN_FOLDERS) return null;
  return (
    <p className="folder-note">
      Папок слишком много. Показаны первые {MAX_SHOWN_FOLDERS.toLocaleString('ru')}.
    </p>
  );
}

function SyncStatus() {
  const { workspace, state } = useWorkspace();
  const { sync, withoutSyncService } = state.snapshot;
  const { connected, lastSynced, auto } = sync;
  const synced = connected && !state.demo;
  // Sync stops at a conflict until the user decides, so it must be visible outside the settings.
  const conflict = synced && auto?.status === 'conflict';
  const failing = synced && auto?.error !== undefined;
  const lastTime = lastSynced ? `Обновлено ${formatListDate(lastSynced)}` : 'Аккаунт подключён';
  const trouble = conflict ? 'Изменения на обоих компьютерах' : failing && 'Нет синхронизации';
  const Icon = trouble ? CloudAlert : synced ? CloudCheck : CloudOff;
  return (
    <footer className="sidebar-foot">
      {window.velmora && !withoutSyncService && (
        <button type="button" className="sync-status" onClick={() => workspace.openSettings('sync')}>
          <Icon />
          <span>
            {synced ? 'Синхронизация' : 'Почта на всех устройствах'}
            <small>{synced ? trouble || lastTime : 'Настроить синхронизацию'}</small>
          </span>
        </button>
      )}
      <small>Пароли защищены системой</small>
    </footer>
  );
}
