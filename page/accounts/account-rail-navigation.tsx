import { Inbox, Plus } from 'lucide-react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { AppearancePreferences } from '../../shared/appearance/appearance.ts';
import { accountInitials } from '../kit/format.ts';

export type AccountRailNavigationProps = {
  /** With the names and marks that the user gave the mailboxes. */
  accounts: readonly PublicMailAccount[];
  accountId: string | undefined;
  groupId: string | undefined;
  groups: readonly AccountGroup[];
  colors: readonly string[];
  unreadCounts: Readonly<Record<string, number>>;
  unreadMode: AppearancePreferences['railUnreadIndicator'];
  favoriteAccountIds: readonly string[] | undefined;
  /** A missing one hides its control. */
  onFavoriteChange: ((change: { accountId: string; favorite: boolean }) => void) | undefined;
  onOpenAccount: (accountId?: string) => void;
  onOpenGroup: (groupId: string) => void;
  onEditGroup: (group: AccountGroup) => void;
  onEditAccount: ((account: PublicMailAccount) => void) | undefined;
  onCopyEmail: ((account: PublicMailAccount) => void) | undefined;
  onCreateGroup: (() => void) | undefined;
  onAddAccount: () => void;
};

export function AccountRailNavigation(props: AccountRailNavigationProps) {
  const { accounts, accountId, groupId, unreadCounts, onOpenAccount, onAddAccount } = props;
  return (
    <nav aria-label="Область почты">
      <button
        type="button"
        className="rail-entry"
        aria-pressed={!accountId && !groupId}
        onClick={() => onOpenAccount()}
      >
        <Inbox />
        <span className="ellipsis">Все аккаунты</span>
      </button>
      {accounts.map((account, index) => (
        <button
          key={account.id}
          type="button"
          className="rail-entry"
          title={account.email}
          aria-label={account.email}
          aria-pressed={account.id === accountId}
          onClick={() => onOpenAccount(account.id)}
        >
          <span
            className="chip"
            style={{ '--chip': account.color || props.colors[index % props.colors.length] }}
          >
            {account.emoji || accountInitials(account.displayName || account.email)}
          </span>
          <span className="ellipsis">{account.displayName || account.email}</span>
          <span className="count">{unreadCounts[account.id] || ''}</span>
        </button>
      ))}
      <button type="button" className="rail-entry" onClick={onAddAccount}>
        <Plus />
        <span className="ellipsis">Добавить почту</span>
      </button>
    </nav>
  );
}
