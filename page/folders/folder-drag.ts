import { type DragEvent, useEffect, useRef, useState } from 'react';
import { errorMessage } from '../kit/error-message.ts';
import { canMoveFolderInto, type FolderNode, type FolderNodes, isMovableFolder } from './folder-nodes.ts';
import type { FolderActions } from './folder-tree.tsx';

const FOLDER_DRAG_TYPE = 'application/x-velmora-folder';
/** How long a folder is held over a collapsed one until that one opens. */
const EXPAND_AFTER_MS = 550;

type Dependencies = {
  nodes: FolderNodes['nodes'];
  onMove: FolderActions['onMove'];
  isCollapsed: (node: FolderNode) => boolean;
  expand: (path: string) => void;
  onStart: () => void;
};

/** Moves folders by dragging them onto others, or onto the account's root, which is no node. */
export function useFolderDrag({ nodes, onMove, isCollapsed, expand, onStart }: Dependencies) {
  // Paths, since the tree may be built anew while a folder is on its way. The root has the empty one.
  const [draggedPath, setDragged] = useState<string>();
  const [overPath, setOver] = useState<string>();
  const [moving, setMoving] = useState(false);
  const [failure, setFailure] = useState('');

  const dragged = draggedPath === undefined ? undefined : nodes.get(draggedPath);
  const target = overPath === undefined ? undefined : nodes.get(overPath);
  const opening = target && isCollapsed(target) ? target.path : undefined;
  const latestExpand = useRef(expand);
  useEffect(() => {
    latestExpand.current = expand;
  });
  useEffect(() => {
    if (opening === undefined) return;
    const timer = setTimeout(() => latestExpand.current(opening), EXPAND_AFTER_MS);
    return () => clearTimeout(timer);
  }, [opening]);

  function end() {
    setDragged(undefined);
    setOver(undefined);
  }

  async function move(node: FolderNode, parent: FolderNode | undefined) {
    if (!onMove || !node.folder) return;
    setMoving(true);
    // Cleared at the start of the drag, it would let the folders slip away under the pointer.
    setFailure('');
    try {
      const moved = await onMove(node.folder, parent?.path);
      if (parent && moved !== false) expand(parent.path);
    } catch (error) {
      setFailure(errorMessage(error));
    }
    setMoving(false);
  }

  const source = (node: FolderNode) =>
    onMove && isMovableFolder(node)
      ? {
          draggable: true,
          onDragStart(event: DragEvent) {
            if (moving) {
              event.preventDefault();
              return;
            }
            event.dataTransfer.setData(FOLDER_DRAG_TYPE, node.path);
            event.dataTransfer.effectAllowed = 'move';
            setDragged(node.path);
            onStart();
          },
          onDragEnd: end,
        }
      : {};

  function dropTarget(node: FolderNode | undefined) {
    const takes = dragged !== undefined && canMoveFolderInto(dragged, node);
    const path = node?.path ?? '';
    const current = overPath === path;
    return {
      'data-drop-active': current || undefined,
      onDragOver(event: DragEvent) {
        if (takes) {
          event.preventDefault();
          event.dataTransfer.dropEffect = 'move';
          if (!current) setOver(path);
        } else if (overPath !== undefined) setOver(undefined);
      },
      onDragLeave({ relatedTarget, currentTarget }: DragEvent) {
        const inside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
        if (!inside && current) setOver(undefined);
      },
      onDrop(event: DragEvent) {
        if (!takes || event.dataTransfer.getData(FOLDER_DRAG_TYPE) !== dragged.path) return;
        event.preventDefault();
        end();
        void move(dragged, node);
      },
    };
  }

  return { dragged, moving, failure, setFailure, source, dropTarget };
}
