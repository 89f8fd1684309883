import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import type { WorkspaceView } from '../workspace/workspace-view.ts';
import { messageKey } from './message-keys.ts';
import { isInStandardFolder, resolveDefaultFolders } from './standard-folders.ts';

const NO_FOLDERS: MailFolder[] = [];

type FolderFacts = Pick<WorkspaceState, 'folderList' | 'scope' | 'demo'>;

/** The folders of the selected account, once they are loaded. */
export function selectedAccountFolders({ folderList, scope, demo }: FolderFacts): MailFolder[] {
  return !demo && folderList && folderList.accountId === scope.accountId ? folderList.folders : NO_FOLDERS;
}

/** The folders of a message's account, as far as they are known: only the selected account's are. */
export function foldersOf(message: MessageSummary, state: FolderFacts): MailFolder[] {
  return message.accountId === state.scope.accountId ? selectedAccountFolders(state) : NO_FOLDERS;
}

export function isListed(message: MessageSummary, view: WorkspaceView): boolean {
  const key = messageKey(message);
  return view.messages.some((listed) => messageKey(listed) === key);
}

export function isJunkMessage(message: MessageSummary, state: WorkspaceState, view: WorkspaceView): boolean {
  if (isInStandardFolder(message, 'Junk')) return true;
  const junk = resolveDefaultFolders(foldersOf(message, state)).get('Junk');
  if (junk) return junk.path === message.folder;
  return state.folder === 'Junk' && !state.exactFolder && !view.allFolders && isListed(message, view);
}

/** Where the open message lies, for the buttons that move it. */
export function openMessagePlace(message: MessageSummary, state: WorkspaceState, view: WorkspaceView) {
  const standardView = !state.exactFolder && !view.allFolders && !view.starredView && isListed(message, view);
  const folder = (standardView ? state.folder : message.folder).toLowerCase();
  const role =
    message.folderRole ?? foldersOf(message, state).find(({ path }) => path === message.folder)?.specialUse;
  return {
    archive: folder === 'archive' || role === '\\Archive' || role === '\\All',
    trash: folder === 'trash' || role === '\\Trash',
    junk: isJunkMessage(message, state, view),
  };
}
