/*
 * Narrows the folder list to those worth searching, ranks them by their special use and returns
 * each path once.
 */
import { isOutsideConversations } from '../../../shared/mail/folder-roles.ts';
import type { ImapFolder } from '../imap/imap-client.ts';
import { isSelectableFolder } from '../imap/imap-values.ts';

/**
 * The position is the rank. Folders with another use or none share rank 4 and come last.
 */
const PRIORITIES = ['\\Inbox', '\\Sent', '\\Archive', '\\All'];

type ThreadFolder = Pick<ImapFolder, 'path'> & { specialUse?: string | null } & Partial<
    Pick<ImapFolder, 'flags'>
  >;

/** The folders to search for a conversation: first the message's own folder, then the usual ones. */
export function threadFolders(folders: readonly ThreadFolder[], sourceFolder: string): string[] {
  // A role can appear as the special use or among the flags, so both are checked.
  const isSearched = ({ path, specialUse, flags }: ThreadFolder) =>
    path !== '' &&
    isSelectableFolder({ flags }) &&
    ![specialUse, ...(flags ?? [])].some(isOutsideConversations);
  const priority = ({ specialUse }: ThreadFolder) => {
    const place = PRIORITIES.indexOf(specialUse ?? '');
    return place < 0 ? PRIORITIES.length : place;
  };
  const searched = folders.filter(isSearched).sort((a, b) => priority(a) - priority(b));
  // The set keeps the first occurrence, so the source folder stays in front. It and INBOX are
  // included even if the filter dropped them.
  return [...new Set([sourceFolder, 'INBOX', ...searched.map(({ path }) => path)])];
}
