import { Inbox, Pencil, Plus, Star } from 'lucide-react';
import { useRef, useState } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import {
  ContextMenu,
  type ContextMenuAction,
  type ContextMenuAnchor,
  contextMenuTriggerProps,
} from '../../kit/overlays/context-menu.tsx';
import { collectGroupAccountIds } from '../../model/account-groups.ts';
import { sumUnreadCounts, type UnreadCounts } from '../../model/unread-counts.ts';
import { AccountEntry, type RailAccount, railAccounts } from './account-entry.tsx';
import { AccountGroupTree } from './account-group-tree.tsx';
import { accountMenuActions } from './account-menu.ts';
import { type FavoriteChange, useFavoriteAccounts } from './favorite-accounts.ts';
import { RailUnreadBadge, railUnreadText, type UnreadMode } from './rail-unread.tsx';
import { SectionToggle } from './section-toggle.tsx';
import { useStoredToggle } from './stored-toggle.ts';

type Props = {
  /** The accounts with their user-given names and marks. */
  accounts: readonly PublicMailAccount[];
  accountId: string | undefined;
  groupId: string | undefined;
  groups: readonly AccountGroup[];
  colors: readonly string[];
  unreadCounts: UnreadCounts;
  unreadMode: UnreadMode;
  favoriteAccountIds: readonly string[] | undefined;
  /** Undefined hides the control. */
  onFavoriteChange: ((change: FavoriteChange) => void) | undefined;
  onOpenAccount: (accountId?: string) => void;
  onOpenGroup: (groupId: string) => void;
  onEditGroup: (group: AccountGroup) => void;
  onEditAccount: ((account: PublicMailAccount) => void) | undefined;
  onCopyEmail: ((account: PublicMailAccount) => void) | undefined;
  onCreateGroup: (() => void) | undefined;
  onAddAccount: () => void;
};

export function AccountRailNavigation(props: Props) {
  const { accountId, groupId, groups, unreadCounts, unreadMode, onOpenAccount, onCreateGroup } = props;
  const accounts = railAccounts(props.accounts, props.colors, unreadCounts);
  const { favoriteIds, changeFavorite } = useFavoriteAccounts(
    props.favoriteAccountIds,
    props.onFavoriteChange,
  );
  const [groupsOpen, toggleGroups] = useStoredToggle('velmora-rail-groups-collapsed', false);
  const [accountsOpen, toggleAccounts] = useStoredToggle('velmora-rail-accounts-collapsed', true);
  const [menu, setMenu] = useState<ContextMenuAnchor & { actions: ContextMenuAction[] }>();
  const favoritesHeading = useRef<HTMLHeadingElement>(null);

  const known = new Set(accounts.map(({ id }) => id));
  const favorites = accounts.filter(({ id }) => favoriteIds.has(id));
  const unreadOf = (ids: Iterable<string>) => sumUnreadCounts(known.intersection(new Set(ids)), unreadCounts);
  const total = unreadOf(known);

  const openMenuWith = (actions: ContextMenuAction[]) =>
    contextMenuTriggerProps((opener, x, y) => setMenu({ opener, x, y, actions }));

  const groupMenu = (group: AccountGroup) =>
    openMenuWith([{ label: 'Редактировать группу', icon: Pencil, run: () => props.onEditGroup(group) }]);

  const accountMenu = (account: RailAccount, inFavorites = false) =>
    openMenuWith(
      accountMenuActions(account, {
        onEdit: props.onEditAccount,
        onCopyEmail: props.onCopyEmail,
        isFavorite: favoriteIds.has(account.id),
        onFavorite(favorite) {
          // The focused entry disappears, so the heading takes the focus.
          if (inFavorites) favoritesHeading.current?.focus();
          changeFavorite(account.id, favorite);
        },
      }),
    );

  const accountEntry = (account: RailAccount, inFavorites = false) => (
    <AccountEntry
      key={account.id}
      account={account}
      open={account.id === accountId}
      unreadMode={unreadMode}
      menu={accountMenu(account, inFavorites)}
      onOpen={onOpenAccount}
    />
  );

  return (
    <nav className="rail-navigation" aria-label="Область почты">
      {accounts.length > 0 && (
        <section aria-label="Избранные аккаунты">
          <h2 ref={favoritesHeading} className="rail-heading" title="Избранные аккаунты" tabIndex={-1}>
            <Star />
            <span className="ellipsis">Избранное</span>
            <RailUnreadBadge mode={unreadMode} count={unreadOf(favorites.map(({ id }) => id))} />
          </h2>
          {favorites.map((account) => accountEntry(account, true))}
          {favorites.length === 0 && (
            <p className="rail-empty" title="Добавьте аккаунт через его контекстное меню">
              Нет избранных
            </p>
          )}
        </section>
      )}
      <button
        type="button"
        className="rail-entry"
        title="Все аккаунты"
        aria-label="Все аккаунты"
        aria-description={railUnreadText(unreadMode, total)}
        aria-pressed={!accountId && !groupId}
        onClick={() => onOpenAccount()}
      >
        <Inbox />
        <span className="ellipsis">Все аккаунты</span>
        <RailUnreadBadge mode={unreadMode} count={total} />
      </button>
      {onCreateGroup && (
        <>
          <SectionToggle
            name="Группы аккаунтов"
            open={groupsOpen}
            holdsOpenScope={groupId !== undefined}
            onToggle={toggleGroups}
            badge={
              <RailUnreadBadge
                mode={unreadMode}
                count={unreadOf(groups.flatMap(({ accountIds }) => accountIds))}
              />
            }
          >
            Группы
          </SectionToggle>
          <div hidden={!groupsOpen}>
            <AccountGroupTree
              groups={groups}
              accounts={accounts}
              activeId={groupId}
              activeAccountId={accountId}
              unreadMode={unreadMode}
              unreadByGroup={
                new Map(groups.map(({ id }) => [id, unreadOf(collectGroupAccountIds(groups, id))]))
              }
              onOpen={props.onOpenGroup}
              onOpenAccount={onOpenAccount}
              onEdit={props.onEditGroup}
              onCreate={onCreateGroup}
              groupMenu={groupMenu}
              accountMenu={accountMenu}
            />
          </div>
        </>
      )}
      {accounts.length > 0 && (
        <>
          <SectionToggle
            name={accountsOpen ? 'Свернуть список аккаунтов' : 'Развернуть список аккаунтов'}
            open={accountsOpen}
            holdsOpenScope={accountId !== undefined}
            onToggle={toggleAccounts}
            badge={<RailUnreadBadge mode={unreadMode} count={total} />}
          >
            Аккаунты
          </SectionToggle>
          {accountsOpen && accounts.map((account) => accountEntry(account))}
        </>
      )}
      <button
        type="button"
        className="rail-entry quiet"
        aria-label="Добавить почту"
        onClick={props.onAddAccount}
      >
        <Plus />
        <span className="ellipsis">Добавить почту</span>
      </button>
      {menu && <ContextMenu {...menu} onDismiss={() => setMenu(undefined)} />}
    </nav>
  );
}
