import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { FolderChangePlan } from './mail-mutation.ts';

const PAGE_SIZE = 100;
/** How many letters may have come into the folder since. */
const LATER_LETTERS = 400;

/** Checks on the server whether a change whose answer was lost has been carried out. */
export type ServerCheck = Pick<MailAccess, 'listFolders' | 'listMessages'>;

/** Returns true if the server already has the planned folders. */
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
 * Finds some of the `movedCount` messages that were moved into the folder at once. Of several with the same Message-ID,
 * the newest counts.
 */
export async function findMessages(
  server: ServerCheck,
  account: MailAccount,
  folder: string,
  messages: readonly { messageId: string }[],
  movedCount: number,
): Promise<Map<string, MessagePlace>> {
  const wanted = new Set(messages.map(({ messageId }) => messageId));
  const places = new Map<string, MessagePlace>();
  const limit = movedCount + LATER_LETTERS;
  for await (const { message, place } of newestMessages(server, account, folder, limit)) {
    const { messageId } = message;
    if (wanted.has(messageId) && !places.has(messageId)) places.set(messageId, place);
    if (places.size === wanted.size) break;
  }
  return places;
}

/** Yields the newest messages of a folder, up to a limit. The highest UIDs come first. */
async function* newestMessages(server: ServerCheck, account: MailAccount, folder: string, limit: number) {
  let position: ListPosition | null | undefined;
  for (let seen = 0; seen < limit && position !== null; seen += PAGE_SIZE) {
    const { messages, next } = await server.listMessages(account, {
      folder,
      exactFolder: true,
      headersOnly: true,
      limit: PAGE_SIZE,
      ...(position && { position }),
    });
    for (const message of messages) {
      const { uid, uidValidity } = message;
      if (uidValidity) yield { message, place: { folder, uid, uidValidity } };
    }
    position = next ?? null;
  }
}
