import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { FolderPage } from '../access/mail-access.ts';
import type { ImapClient, ImapFolder } from '../imap/imap-client.ts';
import { whileWanted, withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';

/** By then a fast server has answered for most folders. */
const HELP_AFTER_MS = 500;
/**
 * The number of folders requested at once per connection when latency is high. The connection's next user has to wait
 * for all their answers.
 */
const FOLDERS_AT_ONCE = 12;
const MOST_HELPERS = 2;
/** For fewer folders, another sign-in takes longer than it saves. */
const FOLDERS_PER_CONNECTION = 3;

type Listing = {
  context: MailServiceContext;
  account: MailAccount;
  client: ImapClient;
  folders: readonly ImapFolder[];
  /** Whether network latency takes more time than the server's own work. */
  isSlowLine: boolean;
  /** Returns a failure as part of the page instead of rejecting. */
  pageOf: (client: ImapClient, folder: ImapFolder) => Promise<FolderPage>;
  signal: AbortSignal;
};

/**
 * Loads a page of each folder. Each takes several requests, one after the other. With high latency, many folders are
 * requested at once; with a slow server, additional connections take over some of them. Folders that fail are tried
 * once more at the end.
 */
export async function pagesOfFolders(listing: Listing): Promise<FolderPage[]> {
  const { context, account, client, folders, isSlowLine, pageOf, signal } = listing;
  const atOnce = isSlowLine ? FOLDERS_AT_ONCE : 1;
  const pages = new Map<ImapFolder, FolderPage>();
  const waiting = [...folders];
  const helpers: Promise<void>[] = [];
  const isEnough = new AbortController();

  async function workThrough(client: ImapClient): Promise<void> {
    for (let folder = waiting.shift(); folder && !signal.aborted; folder = waiting.shift()) {
      const view = client.view(folder);
      const page = await pageOf(whileWanted(view, signal), folder);
      if (view.isOpen) pages.set(folder, page);
    }
  }
  const work = (client: ImapClient) => Promise.all(Array.from({ length: atOnce }, () => workThrough(client)));

  async function help(): Promise<void> {
    const connecting = new AbortController();
    const giveUp = () => connecting.abort();
    isEnough.signal.addEventListener('abort', giveUp);
    const assist = async (helper: ImapClient) => {
      isEnough.signal.removeEventListener('abort', giveUp);
      await work(helper);
    };
    // The server may refuse another connection.
    await withClient(context, account, assist, { signal: connecting.signal, onlyReads: true }).catch(
      () => {},
    );
  }

  const timer = setTimeout(() => {
    const count = Math.min(MOST_HELPERS, Math.floor(waiting.length / FOLDERS_PER_CONNECTION));
    for (let index = 0; index < count; index += 1) helpers.push(help());
  }, HELP_AFTER_MS);
  try {
    await work(client);
    isEnough.abort();
    await Promise.all(helpers);
  } finally {
    clearTimeout(timer);
    isEnough.abort();
  }
  for (const folder of folders) {
    signal.throwIfAborted();
    if (!pages.has(folder)) pages.set(folder, await pageOf(client, folder));
  }
  return folders.flatMap((folder) => pages.get(folder) ?? []);
}
