import type { MessageSummary } from '../../../shared/mail/message.ts';
import { memoizeLast } from '../../kit/state/memoize.ts';
import { foldersOf, selectedAccountFolders } from '../../model/known-folders.ts';
import { messageKey } from '../../model/message-keys.ts';
import {
  isInStandardFolder,
  resolveDefaultFolders,
  type StandardFolderId,
  standardFolderOf,
} from '../../model/standard-folders.ts';
import type { WorkspaceState } from '../../workspace/workspace-state.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';

const listedKeys = memoizeLast((messages: readonly MessageSummary[]) => new Set(messages.map(messageKey)));

export function isListed(message: MessageSummary, { messages }: WorkspaceView): boolean {
  return listedKeys(messages).has(messageKey(message));
}

type MovedTo = 'Archive' | 'Trash' | 'Junk';
export type PlaceTest = (message: MessageSummary, folder: MovedTo) => boolean;

/**
 * Returns a test whether a message lies in a standard folder. It uses the message, the folders of its account and the
 * open folder.
 */
export function placeTest(state: WorkspaceState, view: WorkspaceView): PlaceTest {
  const { scope, exactFolder } = state;
  const own = resolveDefaultFolders(selectedAccountFolders(state));
  const shown = exactFolder || view.allFolders ? undefined : state.folder;
  return (message, folder) =>
    isInStandardFolder(message, folder) ||
    (message.accountId === scope.accountId && message.folder === own.get(folder)?.path) ||
    (folder === shown && isListed(message, view));
}

/** The standard folder of the open message, for the buttons that move it. */
export function openMessagePlace(message: MessageSummary, state: WorkspaceState, view: WorkspaceView) {
  const standardView =
    !state.exactFolder && !view.spansFolders && !view.starredView && isListed(message, view);
  const own = standardFolderOf(message, foldersOf(message, state))?.id;
  const isIn = (id: StandardFolderId) => own === id || (standardView && state.folder === id);
  return { archive: isIn('Archive'), trash: isIn('Trash'), junk: placeTest(state, view)(message, 'Junk') };
}
