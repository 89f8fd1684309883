import type { ImapFolder } from './imap/imap-client.ts';

const THREAD_EXCLUDED = ['\\Noselect', '\\NonExistent', '\\Drafts', '\\Junk', '\\Trash'];
const PRIORITIES = ['\\Inbox', '\\Sent', '\\Archive', '\\All'];

type ThreadFolder = Pick<ImapFolder, 'path'> & { specialUse?: string | null } & Partial<
    Pick<ImapFolder, 'flags'>
  >;

/** Where a conversation is looked for: first the message's own folder, then where letters usually are. */
export function threadFolders(folders: readonly ThreadFolder[], sourceFolder: string): string[] {
  const isSearched = ({ path, specialUse, flags }: ThreadFolder) =>
    path !== '' && !THREAD_EXCLUDED.some((role) => role === specialUse || flags?.has(role));
  const priority = ({ specialUse }: ThreadFolder) => {
    const place = PRIORITIES.indexOf(specialUse ?? '');
    return place < 0 ? PRIORITIES.length : place;
  };
  const searched = folders.filter(isSearched).sort((a, b) => priority(a) - priority(b));
  return [...new Set([sourceFolder, 'INBOX', ...searched.map(({ path }) => path)])];
}
