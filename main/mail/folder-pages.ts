import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ImapClient, ImapFolder } from './imap/imap-client.ts';
import { whileWanted, withClient } from './mail-connection.ts';
import type { FolderPage } from './mail-provider.ts';
import type { MailServiceContext } from './mail-service-context.ts';

/** On a quick line the folders are done by then. */
const HELP_AFTER_MS = 500;
const MOST_HELPERS = 2;
/** Fewer aren't worth another sign-in. */
const FOLDERS_PER_CONNECTION = 3;

type Listing = {
  context: MailServiceContext;
  account: MailAccount;
  client: ImapClient;
  folders: readonly ImapFolder[];
  /** Tells a failure in its answer. */
  pageOf: (client: ImapClient, folder: ImapFolder) => Promise<FolderPage>;
  signal: AbortSignal;
};

/**
 * A page of each folder. Every folder costs several answers of the server, one after the other, so that on a slow line
 * further connections take some of them over. What one of those can't finish is left to `client`.
 */
export async function pagesOfFolders(listing: Listing): Promise<FolderPage[]> {
  const { context, account, client, folders, pageOf, signal } = listing;
  const pages = new Map<ImapFolder, FolderPage>();
  const waiting = [...folders];
  const helpers: Promise<void>[] = [];
  const isEnough = new AbortController();

  async function help(): Promise<void> {
    const connecting = new AbortController();
    const giveUp = () => connecting.abort();
    isEnough.signal.addEventListener('abort', giveUp);
    const work = async (lent: ImapClient) => {
      const helper = whileWanted(lent, signal);
      isEnough.signal.removeEventListener('abort', giveUp);
      for (let folder = waiting.pop(); folder && !signal.aborted; folder = waiting.pop()) {
        const page = await pageOf(helper, folder);
        if (page.error && !helper.isOpen) {
          waiting.push(folder);
          return;
        }
        pages.set(folder, page);
      }
    };
    // The server may allow no further connection.
    await withClient(context, account, work, { signal: connecting.signal, onlyReads: true }).catch(() => {});
  }

  const timer = setTimeout(() => {
    const count = Math.min(MOST_HELPERS, Math.floor(waiting.length / FOLDERS_PER_CONNECTION));
    for (let index = 0; index < count; index += 1) helpers.push(help());
  }, HELP_AFTER_MS);
  try {
    while (pages.size < folders.length) {
      for (let folder = waiting.shift(); folder; folder = waiting.shift()) {
        signal.throwIfAborted();
        pages.set(folder, await pageOf(client, folder));
      }
      isEnough.abort();
      await Promise.all(helpers);
    }
  } finally {
    clearTimeout(timer);
    isEnough.abort();
  }
  return folders.flatMap((folder) => pages.get(folder) ?? []);
}
