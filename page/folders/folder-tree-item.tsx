import { ChevronRight } from 'lucide-react';
import { useId, useMemo, useRef } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import { useNearness, watchNearness } from '../kit/lists/nearness.ts';
import type { ContextMenuTrigger } from '../kit/overlays/context-menu.tsx';
import { inParts } from '../kit/state/in-parts.ts';
import { FolderCounts, folderCountsText } from './folder-counts.tsx';
import type { MessageDropBindings, useFolderDrag } from './folder-drag.ts';
import { FolderIcon } from './folder-icon.tsx';
import { type FolderNode, inheritAppearance, isOpenableFolder } from './folder-nodes.ts';

type Drag = ReturnType<typeof useFolderDrag>;

export type FolderTreeNavigation = {
  selectedPath: string | undefined;
  onOpen: (path: string) => void;
  messageDropBindings: ((path: string) => MessageDropBindings) | undefined;
  collapsed: ReadonlySet<string>;
  /** The number of rows of each folder, including the visible ones below it. */
  rowCounts: ReadonlyMap<FolderNode, number>;
  /** Whether the folder is drawn even when it is out of sight. */
  staysDrawn: (node: FolderNode) => boolean;
  toggle: (path: string) => void;
  ownMark: (path: string) => Badge;
  menuProps: (node: FolderNode, inherited: Badge) => Partial<ContextMenuTrigger>;
  dragSource: Drag['source'];
  folderDropTarget: Drag['dropTarget'];
};

type Props = { tree: FolderTreeNavigation; node: FolderNode; depth: number; inherited: Badge };

const DEEPEST_INDENT = 4;
const BLOCK_SIZE = 12;
const watchBlocks = watchNearness('300px');

function FolderTreeItem({ tree, node, depth, inherited }: Props) {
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
    <div role="listitem">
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
        <FolderBranch
          id={branchId}
          hidden={!expanded}
          tree={tree}
          nodes={expanded ? children : []}
          depth={depth + 1}
          inherited={mark}
        />
      )}
    </div>
  );
}

type BranchProps = {
  tree: FolderTreeNavigation;
  nodes: readonly FolderNode[];
  depth: number;
  inherited: Badge;
  id?: string;
  hidden?: boolean;
};

/** Sibling folders. Of thousands, only those near the visible part are drawn. */
export function FolderBranch({ nodes, id, hidden, ...shared }: BranchProps) {
  const blocks = useMemo(() => inParts(nodes, BLOCK_SIZE), [nodes]);
  return (
    <div role="list" id={id} hidden={hidden}>
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the list
        <Block key={index} nodes={block} {...shared} />
      ))}
    </div>
  );
}

function Block({ nodes, ...shared }: Omit<BranchProps, 'id' | 'hidden'>) {
  const { rowCounts, staysDrawn } = shared.tree;
  const place = useRef<HTMLDivElement>(null);
  const isKept = nodes.some(staysDrawn);
  const isNear = useNearness(place, watchBlocks, isKept);
  const rows = nodes.reduce((sum, node) => sum + (rowCounts.get(node) ?? 1), 0);
  return (
    <div ref={place} role="presentation" className="folder-block" style={{ '--rows': rows }}>
      {(isNear || isKept) && nodes.map((node) => <FolderTreeItem key={node.path} node={node} {...shared} />)}
    </div>
  );
}
