import { Moon, Sun } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { Chip } from '../../kit/controls/chip.tsx';
import { BrandMark } from '../../kit/look/brand.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { memoizeLast } from '../../kit/state/memoize.ts';
import { effectiveTheme, isDarkTheme } from '../../model/appearance.ts';
import { offeredScreens, type ScreenEntry } from '../../workspace/screen-entry.ts';
import { useWorkspace, type Workspace } from '../../workspace/workspace.ts';
import type { WorkspaceState } from '../../workspace/workspace-state.ts';
import { ACCOUNT_COLORS } from '../account-colors.ts';
import { applyMailboxAppearance } from '../mailbox-appearance.ts';
import { AccountRailNavigation } from './account-rail-navigation.tsx';
import type { FavoriteChange } from './favorite-accounts.ts';
import './rail.css';

/** `screens` are the buttons below the accounts. */
export function Rail({ screens }: { screens: readonly ScreenEntry[] }) {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, demo, starting, scope, appearance } = state;
  const dark = isDarkTheme(effectiveTheme(appearance, state.systemDark));
  const profile = snapshot.sync.connected ? snapshot.sync.email : 'Без авторизации';
  return (
    <>
      <button
        type="button"
        className="brand-button"
        title="Velmora Mail — вся почта"
        aria-label="Вся почта"
        onClick={() => workspace.openAccount()}
      >
        <BrandMark size={30} />
      </button>
      <div className="rail-accounts">
        <AccountRailNavigation
          accounts={namedAccounts(snapshot.accounts, snapshot.mailboxAppearance)}
          accountId={scope.accountId}
          groupId={scope.groupId}
          groups={view.groups}
          colors={ACCOUNT_COLORS}
          unreadCounts={state.inboxUnread}
          unreadMode={appearance.railUnreadIndicator}
          favoriteAccountIds={snapshot.railFavoriteAccounts}
          onFavoriteChange={
            view.desktop && !starting
              ? (change) => workspace.reporting(changeFavorite(workspace, change))
              : undefined
          }
          onOpenAccount={workspace.openAccount}
          onOpenGroup={(groupId) => workspace.openMailScope({ groupId })}
          onEditGroup={(group) => workspace.openModal('group', { group })}
          onEditAccount={
            view.desktop ? ({ id }) => workspace.openModal('accountSettings', { accountId: id }) : undefined
          }
          onCopyEmail={view.desktop ? (account) => copyEmail(workspace, account) : undefined}
          onCreateGroup={view.desktop ? () => workspace.openModal('group', {}) : undefined}
          onAddAccount={() => {
            if (demo) workspace.showToast('Выйдите из демо, чтобы подключить аккаунт.');
            else workspace.openAddAccount();
          }}
        />
      </div>
      <div className="rail-utilities">
        <RailUtility
          icon={dark ? <Sun /> : <Moon />}
          label={dark ? 'Светлая тема' : 'Тёмная тема'}
          onClick={() => workspace.changeAppearance({ theme: dark ? 'light' : 'dark', followSystem: false })}
        />
        {offeredScreens(screens, workspace).map(({ key, label, icon: Icon, open, afterStart }) => (
          <RailUtility
            key={key}
            icon={<Icon />}
            label={label}
            disabled={afterStart && starting}
            onClick={() => open(workspace)}
          />
        ))}
        {window.velmora && !snapshot.withoutSyncService && (
          <button
            type="button"
            className="rail-entry rail-profile"
            title={`${profile} · Настройки синхронизации`}
            aria-label={`${profile} — Настройки синхронизации`}
            onClick={() => workspace.openSettings('sync')}
          >
            <Chip name={profile} />
            <span className="ellipsis">
              {profile}
              <small className="ellipsis">Настройки синхронизации</small>
            </span>
          </button>
        )}
      </div>
    </>
  );
}

type UtilityProps = { icon: ReactNode; label: string; disabled?: boolean | undefined; onClick: () => void };

function RailUtility({ icon, label, disabled, onClick }: UtilityProps) {
  return (
    <button
      type="button"
      className="rail-entry"
      title={label}
      aria-label={label}
      disabled={disabled}
      onClick={onClick}
    >
      {icon}
      <span className="ellipsis">{label}</span>
    </button>
  );
}

const namedAccounts = memoizeLast(
  (accounts: PublicMailAccount[], appearances: WorkspaceState['snapshot']['mailboxAppearance']) =>
    accounts.map((account) => applyMailboxAppearance(account, appearances[account.id])),
);

async function changeFavorite(workspace: Workspace, change: FavoriteChange) {
  await requireDesktopBridge().setRailFavoriteAccounts(change);
  await workspace.refreshStateSnapshot();
}

async function copyEmail(workspace: Workspace, { id }: PublicMailAccount) {
  try {
    await requireDesktopBridge().copyAccountEmail(id);
    workspace.showToast('Email скопирован');
  } catch {
    workspace.showToast('Не удалось скопировать email');
  }
}
