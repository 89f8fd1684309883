import { ChevronRight } from 'lucide-react';
import { useId } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { ContextMenuTrigger } from '../kit/context-menu.tsx';
import { FolderCounts, folderCountsText } from './folder-counts.tsx';
import type { useFolderDrag } from './folder-drag.ts';
import { FolderIcon } from './folder-icon.tsx';
import { type FolderNode, inheritAppearance, isOpenableFolder } from './folder-nodes.ts';
import type { FolderTreeProps } from './folder-tree.tsx';

type Drag = ReturnType<typeof useFolderDrag>;

/** What every item of a tree shares. */
export type FolderTreeNavigation = Pick<
  FolderTreeProps,
  'selectedPath' | 'onOpen' | 'messageDropBindings'
> & {
  collapsed: ReadonlySet<string>;
  toggle: (path: string) => void;
  ownMark: (path: string) => Badge;
  menuProps: (node: FolderNode, inherited: Badge) => Partial<ContextMenuTrigger>;
  dragSource: Drag['source'];
  folderDropTarget: Drag['dropTarget'];
};

type Props = { tree: FolderTreeNavigation; node: FolderNode; depth: number; inherited: Badge };

const DEEPEST_INDENT = 4;

export function FolderTreeItem({ tree, node, depth, inherited }: Props) {
  const branchId = useId();
  const { path, name, folder, children } = node;
  const mark = inheritAppearance(tree.ownMark(path), inherited);
  const expandable = children.length > 0;
  const expanded = expandable && !tree.collapsed.has(path);
  const openable = isOpenableFolder(node);
  const toggle = {
    'aria-label': `${expanded ? 'Свернуть' : 'Развернуть'} папку «${name}»`,
    'aria-expanded': expanded,
    'aria-controls': branchId,
    onClick: () => tree.toggle(path),
  };
  const content = (
    <>
      <FolderIcon folder={folder} mark={mark} />
      <span className="ellipsis">{name}</span>
    </>
  );
  return (
    <li>
      <div
        className="folder-row"
        style={{ '--depth': Math.min(depth, DEEPEST_INDENT) }}
        {...tree.folderDropTarget(node)}
      >
        {expandable && openable && (
          <button type="button" className="branch-toggle" {...toggle}>
            <ChevronRight className="branch-chevron" />
          </button>
        )}
        {openable && (
          <button
            type="button"
            className="folder-entry"
            title={path}
            aria-label={name}
            aria-description={folderCountsText(folder ?? {})}
            aria-current={path === tree.selectedPath ? 'page' : undefined}
            onClick={() => tree.onOpen(path)}
            {...tree.menuProps(node, inherited)}
            {...tree.dragSource(node)}
            {...tree.messageDropBindings?.(path)}
          >
            {content}
            <FolderCounts total={folder?.total} unread={folder?.unread} />
          </button>
        )}
        {!openable && expandable && (
          <button
            type="button"
            className="folder-entry"
            title={path}
            {...toggle}
            {...tree.menuProps(node, inherited)}
            {...tree.dragSource(node)}
          >
            <ChevronRight className="branch-chevron" />
            {content}
          </button>
        )}
        {!openable && !expandable && (
          <span className="folder-entry inert" title={path}>
            {content}
          </span>
        )}
      </div>
      {expandable && (
        <ul id={branchId} hidden={!expanded}>
          {children.map((child) => (
            <FolderTreeItem key={child.path} tree={tree} node={child} depth={depth + 1} inherited={mark} />
          ))}
        </ul>
      )}
    </li>
  );
}
