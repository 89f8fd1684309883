import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessagePlace, MessageSummary } from '../../shared/mail/message.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import type { FolderChangePlan, QueuedSummary } from './mail-mutation.ts';
import { queuedSummary } from './queued-summary.ts';

const PAGE_SIZE = 100;
const MAX_PAGES = 20;

/** Checks on the server whether a change whose answer was lost has been carried out. */
export type ServerCheck = Pick<MailProvider, 'listFolders' | 'listMessages'>;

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

/** Finds messages that were moved into the folder. Of several with the same Message-ID, the newest counts. */
export async function findMessages(
  server: ServerCheck,
  account: MailAccount,
  folder: string,
  messages: readonly { messageId: string }[],
): Promise<Map<string, MessagePlace>> {
  const wanted = new Set(messages.map(({ messageId }) => messageId));
  const places = new Map<string, MessagePlace>();
  for await (const { message, place } of newestMessages(server, account, folder)) {
    const { messageId } = message;
    if (wanted.has(messageId) && !places.has(messageId)) places.set(messageId, place);
    if (places.size === wanted.size) break;
  }
  return places;
}

/** Finds messages that had other UIDs. As Message-IDs may be reused, a match must be unique and look the same. */
export async function findSameMessages(
  server: ServerCheck,
  account: MailAccount,
  folder: string,
  messages: readonly (Partial<QueuedSummary> & { messageId: string })[],
): Promise<Map<string, MessagePlace>> {
  const wanted = new Map(messages.map((summary) => [summary.messageId, summary]));
  const places = new Map<string, MessagePlace | undefined>();
  /** Returns the number of messages examined. */
  async function lookThrough(sender?: string): Promise<number> {
    let seen = 0;
    for await (const { message, place } of newestMessages(server, account, folder, sender)) {
      seen += 1;
      const { messageId, uid } = message;
      const summary = wanted.get(messageId);
      if (!summary || places.get(messageId)?.uid === uid) continue;
      const isCertain = !places.has(messageId) && looksSame(summary, message);
      places.set(messageId, isCertain ? place : undefined);
    }
    return seen;
  }

  const isWhole = (await lookThrough()) < PAGE_SIZE * MAX_PAGES;
  const older = isWhole ? [] : messages.filter(({ messageId }) => !places.has(messageId));
  // A search for one sender is much faster than listing a large folder.
  const senders = new Set(older.flatMap(({ from }) => from?.address.toLowerCase() || []));
  for (const sender of senders) await lookThrough(sender);
  return new Map([...places].flatMap(([messageId, place]) => (place ? [[messageId, place]] : [])));
}

/** Compares only fields that all mail servers and services report alike. */
function looksSame(summary: Partial<QueuedSummary>, message: MessageSummary): boolean {
  const [one, other] = [summary, queuedSummary(message)].map((shown) => [
    shown?.from?.address.toLowerCase(),
    shown?.subject?.replaceAll(/\s+/g, ' ').trim(),
  ]);
  return isDeepStrictEqual(one, other);
}

/** Yields the newest messages of a folder, or of one sender in it, up to a limit. The highest UIDs come first. */
async function* newestMessages(server: ServerCheck, account: MailAccount, folder: string, sender?: string) {
  let position: ListPosition | null | undefined;
  for (let page = 0; page < MAX_PAGES && position !== null; page += 1) {
    const { messages, next } = await server.listMessages(account, {
      folder,
      exactFolder: true,
      headersOnly: true,
      limit: PAGE_SIZE,
      ...(sender && { search: { exactSender: sender } }),
      ...(position && { position }),
    });
    for (const message of messages) {
      const { uid, uidValidity } = message;
      if (uidValidity) yield { message, place: { folder, uid, uidValidity } };
    }
    position = next ?? null;
  }
}
