import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import type { FolderChangePlan } from './mail-mutation.ts';

const PAGE_SIZE = 100;
const MAX_PAGES = 20;

/** Looks at the server before a change is given up whose answer may have been lost. */
export type ServerCheck = Pick<MailProvider, 'listFolders' | 'listMessages'>;

/** Whether the server already has the folders as the change would leave them. */
export async function isFolderChangeDone(
  server: ServerCheck,
  account: MailAccount,
  { previousPath, path }: FolderChangePlan,
): Promise<boolean> {
  const folders = await server.listFolders(account);
  const exists = (wanted: string) => folders.some((folder) => samePath(folder.path, wanted));
  return (previousPath === undefined || !exists(previousPath)) && (path === undefined || exists(path));
}

/**
 * Finds messages by their Message-ID, newest first: what was moved into a folder last has its highest UIDs. Those that
 * are not among the newest are left out, and where `isOnlyOne` matters also those that share their Message-ID.
 */
export async function findMessages(
  server: ServerCheck,
  account: MailAccount,
  folder: string,
  messageIds: Iterable<string>,
  { isOnlyOne = false } = {},
): Promise<Map<string, MessagePlace>> {
  const wanted = new Set(messageIds);
  const places = new Map<string, MessagePlace>();
  const shared = new Set<string>();
  const mayEnd = () => !isOnlyOne && places.size === wanted.size;
  let position: ListPosition | null | undefined;
  for (let page = 0; page < MAX_PAGES && !mayEnd() && position !== null; page += 1) {
    const { messages, next } = await server.listMessages(account, {
      folder,
      exactFolder: true,
      stable: true,
      headersOnly: true,
      limit: PAGE_SIZE,
      ...(position && { position }),
    });
    for (const { messageId, uid, uidValidity } of messages) {
      if (!wanted.has(messageId) || !uidValidity) continue;
      if (places.has(messageId)) shared.add(messageId);
      else places.set(messageId, { folder, uidValidity, uid });
    }
    position = next ?? null;
  }
  if (isOnlyOne) for (const messageId of shared) places.delete(messageId);
  return places;
}
