import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { Chip } from '../../kit/controls/chip.tsx';
import type { ContextMenuTrigger } from '../../kit/overlays/context-menu.tsx';
import type { UnreadCounts } from '../../model/unread-counts.ts';
import { RailUnreadBadge, railUnreadText, type UnreadMode } from './rail-unread.tsx';

export type RailAccount = PublicMailAccount & {
  label: string;
  shownColor: string | undefined;
  unread: number;
};

/** An account without a colour gets the one of its place in the list. */
export function railAccounts(
  accounts: readonly PublicMailAccount[],
  colors: readonly string[],
  unreadCounts: UnreadCounts,
): RailAccount[] {
  return accounts.map((account, index) => ({
    ...account,
    label: account.displayName || account.email,
    shownColor: account.color || colors[index % colors.length],
    unread: unreadCounts[account.id] ?? 0,
  }));
}

type EntryProps = {
  account: RailAccount;
  open: boolean;
  unreadMode: UnreadMode;
  menu: ContextMenuTrigger;
  onOpen: (accountId: string) => void;
  /** Set for entries inside a group. */
  groupName?: string;
};

export function AccountEntry({ account, open, unreadMode, menu, onOpen, groupName }: EntryProps) {
  const { email, label, unread } = account;
  return (
    <button
      type="button"
      className="rail-entry"
      title={email}
      aria-description={railUnreadText(unreadMode, unread)}
      onClick={() => onOpen(account.id)}
      {...(groupName === undefined
        ? { 'aria-label': email, 'aria-pressed': open }
        : { 'aria-label': `Открыть аккаунт ${email} в группе «${groupName}»`, 'aria-current': open })}
      {...menu}
    >
      <Chip name={label} emoji={account.emoji} color={account.shownColor} />
      <span className="ellipsis">{label}</span>
      <RailUnreadBadge mode={unreadMode} count={unread} />
    </button>
  );
}
