/*
 * Describes screens that open as dialogs, and narrows a list of them to those that can be offered
 * now.
 */
import type { LucideIcon } from 'lucide-react';
import type { DialogKey } from './dialog-requests.ts';
import type { Workspace } from './workspace.ts';
import type { WorkspaceState } from './workspace-state.ts';
import type { WorkspaceView } from './workspace-view.ts';

export type ScreenEntry = {
  key: DialogKey;
  label: string;
  icon: LucideIcon;
  /**
   * Called without its object, so an implementation can't rely on `this`.
   */
  offered(state: WorkspaceState, view: WorkspaceView): boolean;
  open(workspace: Workspace): void;
  /** A warning to show beside the entry. */
  trouble?(state: WorkspaceState): string | undefined;
  /** Disabled until the accounts are loaded. */
  afterStart?: true;
};

export function offeredScreens(
  entries: readonly ScreenEntry[],
  { get, view, hasModal }: Workspace,
): ScreenEntry[] {
  // `offered` isn't asked when the dialog is missing. The order of the entries is kept.
  return entries.filter(({ key, offered }) => hasModal(key) && offered(get(), view()));
}
