import { ChevronRight, Pencil, Plus } from 'lucide-react';
import { useId } from 'react';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import { Chip } from '../../kit/controls/chip.tsx';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { useCollapsedBranches } from '../../kit/lists/collapsed-branches.ts';
import type { ContextMenuTrigger } from '../../kit/overlays/context-menu.tsx';
import { groupChain } from '../../model/account-groups.ts';
import { AccountEntry, type RailAccount } from './account-entry.tsx';
import { RailUnreadBadge, railUnreadText, type UnreadMode } from './rail-unread.tsx';

type Props = {
  groups: readonly AccountGroup[];
  accounts: readonly RailAccount[];
  activeId: string | undefined;
  activeAccountId: string | undefined;
  unreadMode: UnreadMode;
  unreadByGroup: ReadonlyMap<string, number>;
  onOpen: (groupId: string) => void;
  onOpenAccount: (accountId: string) => void;
  onEdit: (group: AccountGroup) => void;
  onCreate: () => void;
  groupMenu: (group: AccountGroup) => ContextMenuTrigger;
  accountMenu: (account: RailAccount) => ContextMenuTrigger;
};

export function AccountGroupTree(props: Props) {
  const { groups, activeId, onCreate, onEdit } = props;
  const chain = groupChain(activeId, new Map(groups.map((group) => [group.id, group])));
  const branches = useCollapsedBranches(chain.map(({ id }) => id));
  const open = chain.at(-1);
  return (
    <section aria-label="Группы аккаунтов">
      <div className="group-toolbar">
        <button type="button" className="button plain" aria-label="Создать группу" onClick={onCreate}>
          <Plus />
          <span>Создать</span>
        </button>
        {open && (
          <IconButton
            label={`Редактировать группу «${open.name}»`}
            className="small"
            onClick={() => onEdit(open)}
          >
            <Pencil />
          </IconButton>
        )}
      </div>
      <ul className="rail-branch">
        {groups
          .filter(({ parentId }) => parentId === null)
          .map((group) => (
            <AccountGroupTreeItem
              key={group.id}
              tree={{ ...props, ...branches }}
              group={group}
              depth={0}
              parentTitle=""
            />
          ))}
      </ul>
    </section>
  );
}

type ItemProps = {
  tree: Props & ReturnType<typeof useCollapsedBranches>;
  group: AccountGroup;
  depth: number;
  parentTitle: string;
};

const DEEPEST_INDENT = 3;

function AccountGroupTreeItem({ tree, group, depth, parentTitle }: ItemProps) {
  const branchId = useId();
  const { id, name, emoji, color } = group;
  const title = parentTitle ? `${parentTitle} → ${name}` : name;
  const subgroups = tree.groups.filter(({ parentId }) => parentId === id);
  const members = group.accountIds.flatMap(
    (accountId) => tree.accounts.find((account) => account.id === accountId) ?? [],
  );
  const expandable = subgroups.length + members.length > 0;
  const expanded = expandable && !tree.collapsed.has(id);
  const unread = tree.unreadByGroup.get(id) ?? 0;
  return (
    <li style={{ '--depth': Math.min(depth, DEEPEST_INDENT) }}>
      <div className="group-row">
        {expandable && (
          <button
            type="button"
            className="branch-toggle"
            aria-label={`${expanded ? 'Свернуть' : 'Развернуть'} группу «${name}»`}
            aria-expanded={expanded}
            aria-controls={branchId}
            onClick={() => tree.toggle(id)}
          >
            <ChevronRight className="branch-chevron" />
          </button>
        )}
        <button
          type="button"
          className="rail-entry"
          title={title}
          aria-label={name}
          aria-description={railUnreadText(tree.unreadMode, unread)}
          aria-current={id === tree.activeId}
          onClick={() => tree.onOpen(id)}
          {...tree.groupMenu(group)}
        >
          <Chip name={name} emoji={emoji} color={color} />
          <span className="ellipsis">{name}</span>
          <RailUnreadBadge mode={tree.unreadMode} count={unread} />
        </button>
      </div>
      {expandable && (
        <ul id={branchId} className="rail-branch" hidden={!expanded}>
          {subgroups.map((subgroup) => (
            <AccountGroupTreeItem
              key={subgroup.id}
              tree={tree}
              group={subgroup}
              depth={depth + 1}
              parentTitle={title}
            />
          ))}
          {members.map((account) => (
            <li key={account.id} style={{ '--depth': Math.min(depth + 1, DEEPEST_INDENT) }}>
              <div className="group-row">
                <AccountEntry
                  account={account}
                  open={account.id === tree.activeAccountId}
                  unreadMode={tree.unreadMode}
                  menu={tree.accountMenu(account)}
                  onOpen={tree.onOpenAccount}
                  groupName={name}
                />
              </div>
            </li>
          ))}
        </ul>
      )}
    </li>
  );
}
