/*
 * Provides the state and event handlers for dragging a folder onto another folder or onto the
 * account's root. A row spreads `source` to become draggable and `dropTarget` to receive; both
 * share the dragged path and the path under the pointer. Resting over a collapsed folder expands
 * it, and a drop ends the drag before the move is requested. Only one move runs at a time, and no
 * new drag can start until it has finished.
 */
import { type DragEvent, type DragEventHandler, useEffect, useEffectEvent, useState } from 'react';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { FolderActions } from './folder-menu.ts';
import { canMoveFolderInto, type FolderNode, type FolderNodes, isMovableFolder } from './folder-nodes.ts';

/** What makes a folder a place where messages can be dropped. */
export type MessageDropBindings = {
  'data-drop-active': true | undefined;
  onDragOver: DragEventHandler;
  onDragLeave: DragEventHandler;
  onDrop: DragEventHandler;
};

/**
 * A type of its own lets the drop handler tell a folder drag from dragged messages, text or files.
 */
const FOLDER_DRAG_TYPE = 'application/x-velmora-folder';
/** A collapsed folder opens after a dragged one has been over it this long. */
const EXPAND_AFTER_MS = 550;

type Dependencies = {
  nodes: FolderNodes['nodes'];
  onMove: FolderActions['onMove'];
  isCollapsed: (node: FolderNode) => boolean;
  expand: (path: string) => void;
  onStart: () => void;
};

/** Moves folders by dragging them onto other folders or onto the account's root. */
export function useFolderDrag({ nodes, onMove, isCollapsed, expand, onStart }: Dependencies) {
  // Paths instead of nodes, because the tree may be rebuilt during the drag. The root's path is empty.
  const [draggedPath, setDragged] = useState<string>();
  const [overPath, setOver] = useState<string>();
  const { busy: moving, failure, setFailure, run } = useSingleAction();

  // Looked up anew on each drawing. If the folder disappears from the tree during the drag, this
  // is undefined and no target accepts it.
  const dragged = draggedPath === undefined ? undefined : nodes.get(draggedPath);
  const target = overPath === undefined ? undefined : nodes.get(overPath);
  const opening = target && isCollapsed(target) ? target.path : undefined;
  // The timer calls the latest `expand` without the effect depending on it. As a dependency, a new
  // function on each drawing would restart the wait.
  const open = useEffectEvent(expand);
  // Depends on the path, a string, so a rebuilt tree doesn't restart the timer. Moving to another
  // folder or ending the drag clears it.
  useEffect(() => {
    if (opening === undefined) return;
    const timer = setTimeout(() => open(opening), EXPAND_AFTER_MS);
    return () => clearTimeout(timer);
  }, [opening]);

  function end() {
    setDragged(undefined);
    setOver(undefined);
  }

  function move({ folder }: FolderNode, parent: FolderNode | undefined) {
    if (!folder) return;
    void run(async () => {
      const moved = await onMove(folder, parent?.path);
      // Only an explicit `false` means cancelled; a handler that returns nothing counts as having
      // moved the folder. The new parent is expanded so that the moved folder can be seen.
      if (parent && moved !== false) expand(parent.path);
    });
  }

  const source = (node: FolderNode) =>
    isMovableFolder(node)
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
    // Decided from the state, because browsers don't let a page read the dragged data before the
    // drop.
    const takes = dragged !== undefined && canMoveFolderInto(dragged, node);
    const path = node?.path ?? '';
    const current = overPath === path;
    return {
      'data-drop-active': current || undefined,
      onDragOver(event: DragEvent) {
        if (takes) {
          // Without this call the browser refuses the drop here and `onDrop` doesn't run.
          event.preventDefault();
          event.dataTransfer.dropEffect = 'move';
          // The event repeats while the pointer rests, so the state is set only when the target
          // changes.
          if (!current) setOver(path);
        } else if (overPath !== undefined) setOver(undefined);
      },
      onDragLeave({ relatedTarget, currentTarget }: DragEvent) {
        // Moving onto an icon or label inside the row also fires this event. The highlight goes
        // only when the pointer leaves the whole row.
        const inside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
        if (!inside && current) setOver(undefined);
      },
      onDrop(event: DragEvent) {
        // The path in the data must match the dragged one in the state, so a drop of anything else
        // is ignored.
        if (!takes || event.dataTransfer.getData(FOLDER_DRAG_TYPE) !== dragged.path) return;
        event.preventDefault();
        end();
        move(dragged, node);
      },
    };
  }

  return { dragged, moving, failure, setFailure, source, dropTarget };
}
