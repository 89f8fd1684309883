import { type DragEvent, useEffect, useRef, useState } from 'react';
import { errorMessage } from '../kit/error-message.ts';
import { canMoveFolderInto, type FolderNode, isMovableFolder } from './folder-nodes.ts';
import type { FolderActions } from './folder-tree.tsx';

const FOLDER_DRAG_TYPE = 'application/x-velmora-folder';
/** How long a folder is held over a collapsed one until that one opens. */
const EXPAND_AFTER_MS = 550;

type Dependencies = {
  onMove: FolderActions['onMove'];
  isCollapsed: (node: FolderNode) => boolean;
  expand: (path: string) => void;
  onStart: () => void;
};

/** Moves folders by dragging them onto others, or onto the account's root, which is no node. */
export function useFolderDrag({ onMove, isCollapsed, expand, onStart }: Dependencies) {
  const [dragged, setDragged] = useState<FolderNode>();
  const [over, setOver] = useState<{ target: FolderNode | undefined }>();
  const [moving, setMoving] = useState(false);
  const [failure, setFailure] = useState('');

  const target = over?.target;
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
    // Not at the start of the drag: without this line the folders would move away under the pointer.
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
            setDragged(node);
            onStart();
          },
          onDragEnd: end,
        }
      : {};

  function dropTarget(node: FolderNode | undefined) {
    const takes = dragged !== undefined && canMoveFolderInto(dragged, node);
    const current = over !== undefined && target === node;
    return {
      'data-drop-active': current || undefined,
      onDragOver(event: DragEvent) {
        if (takes) {
          event.preventDefault();
          event.dataTransfer.dropEffect = 'move';
          if (!current) setOver({ target: node });
        } else if (over) setOver(undefined);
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
