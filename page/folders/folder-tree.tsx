import { Plus } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { useSteadyWhilePressed } from '../kit/hands/steady-while-pressed.ts';
import { useCollapsedBranches } from '../kit/lists/collapsed-branches.ts';
import {
  ContextMenu,
  type ContextMenuAction,
  type ContextMenuAnchor,
  contextMenuTriggerProps,
} from '../kit/overlays/context-menu.tsx';
import { useFolderDrag } from './folder-drag.ts';
import { type FolderActions, folderMenuActions } from './folder-menu.ts';
import {
  buildFolderTree,
  type FolderMarks,
  type FolderNode,
  folderAncestors,
  folderAppearanceOf,
  moveDestinations,
  shownRows,
} from './folder-nodes.ts';
import { FolderBranch, type FolderTreeNavigation } from './folder-tree-item.tsx';
import './folders.css';

/** Up to this number, drawing all folders takes no longer than drawing some. */
const ALL_DRAWN = 60;
const NO_MARK: Badge = {};

export type FolderTreeProps = Pick<
  FolderTreeNavigation,
  'selectedPath' | 'onOpen' | 'messageDropBindings'
> & {
  folders: readonly MailFolder[];
  appearances: FolderMarks;
  actions: FolderActions;
};

export function FolderTree(props: FolderTreeProps) {
  const { appearances, selectedPath, onOpen, actions, messageDropBindings } = props;
  const { onCreate, onMove, onChooseMove } = actions;
  const folders = useSteadyWhilePressed(props.folders);
  const tree = useMemo(() => buildFolderTree(folders), [folders]);
  const selected = selectedPath === undefined ? undefined : tree.nodes.get(selectedPath);
  const chain = selected ? [selected, ...folderAncestors(selected)].reverse() : [];
  const branches = useCollapsedBranches(chain.map(({ path }) => path));
  const rowCounts = useMemo(() => shownRows(tree.roots, branches.collapsed), [tree, branches.collapsed]);
  const [menu, setMenu] = useState<ContextMenuAnchor & { actions: ContextMenuAction[] }>();
  const drag = useFolderDrag({
    nodes: tree.nodes,
    onMove,
    isCollapsed: ({ path, children }) => children.length > 0 && branches.collapsed.has(path),
    expand: branches.expand,
    onStart: () => setMenu(undefined),
  });
  const { dragged, moving, failure, setFailure } = drag;

  function chooseMove(node: FolderNode) {
    const destinations = moveDestinations(node, tree.nodes);
    setFailure(destinations.length > 0 ? '' : 'Для этой папки нет доступного места перемещения.');
    if (node.folder && destinations.length > 0) onChooseMove(node.folder, destinations);
  }

  const navigation: FolderTreeNavigation = {
    selectedPath,
    onOpen,
    collapsed: branches.collapsed,
    rowCounts,
    staysDrawn: (node) => tree.nodes.size <= ALL_DRAWN || chain.includes(node) || node === dragged,
    toggle: branches.toggle,
    ownMark: (path) => folderAppearanceOf(appearances, path),
    menuProps(node, inherited) {
      const marks = { own: folderAppearanceOf(appearances, node.path), inherited };
      const offered = moving ? [] : folderMenuActions(node, marks, actions, chooseMove);
      if (offered.length === 0) return {};
      return contextMenuTriggerProps((opener, x, y) => setMenu({ opener, x, y, actions: offered }));
    },
    dragSource: drag.source,
    folderDropTarget: drag.dropTarget,
    messageDropBindings,
  };

  return (
    <section
      className="folder-tree"
      aria-label="Папки аккаунта"
      data-dragging={dragged !== undefined || undefined}
    >
      <div className="folder-toolbar" {...drag.dropTarget(undefined)}>
        <span className="ellipsis">{dragged?.parent ? 'В корень аккаунта' : 'Папки аккаунта'}</span>
        <IconButton
          label="Создать папку"
          className="small"
          disabled={moving || dragged !== undefined}
          onClick={() => onCreate()}
        >
          <Plus />
        </IconButton>
      </div>
      {moving && (
        <p className="note" role="status">
          Перемещаем папку…
        </p>
      )}
      {failure && <InlineError>{failure}</InlineError>}
      <FolderBranch tree={navigation} nodes={tree.roots} depth={0} inherited={NO_MARK} />
      {menu && <ContextMenu {...menu} onDismiss={() => setMenu(undefined)} />}
    </section>
  );
}
