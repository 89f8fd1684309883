import type { Workspace } from '../workspace/workspace.ts';

/** Keys pressed in the list pane. Answers whether the list took the key. */
export function handleListKey(workspace: Workspace, event: KeyboardEvent): boolean {
  const inField = event.target instanceof HTMLInputElement && event.target.type !== 'checkbox';
  if ((event.ctrlKey || event.metaKey) && event.code === 'KeyA' && !inField) {
    event.preventDefault();
    workspace.selectAll(true);
    return true;
  }
  if (event.key !== 'Escape' || !workspace.get().selection || workspace.view().modalOpen) return false;
  workspace.clearSelection();
  return true;
}

/** Keys that the list takes wherever the focus is, before the shortcuts of the window. */
export function handleReadingKey(_workspace: Workspace, _event: KeyboardEvent): boolean {
  return false;
}
