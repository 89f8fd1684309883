import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ImapClient, ImapFolder } from './imap/imap-client.ts';
import { whileWanted, withClient } from './mail-connection.ts';
import type { FolderPage } from './mail-provider.ts';
import type { MailServiceContext } from './mail-service-context.ts';

/** With a quick server most folders are done by then. */
const HELP_AFTER_MS = 500;
/** How many a connection is asked about at once on a slow line. Whoever needs it next waits for as many answers. */
const FOLDERS_AT_ONCE = 12;
const MOST_HELPERS = 2;
/** Fewer aren't worth another sign-in. */
const FOLDERS_PER_CONNECTION = 3;

type Listing = {
  context: MailServiceContext;
  account: MailAccount;
  client: ImapClient;
  folders: readonly ImapFolder[];
  /** Questions take longer on their way than the server takes to answer them. */
  isFar: boolean;
  /** Tells a failure in its answer. */
  pageOf: (client: ImapClient, folder: ImapFolder) => Promise<FolderPage>;
  signal: AbortSignal;
};

/**
 * A page of each folder. Every folder costs several answers of the server, one after the other. On a slow line many folders
 * are asked about at once, and with a slow server further connections take some of them over. What meets with any trouble
 * is asked for once more in the end.
 */
export async function pagesOfFolders(listing: Listing): Promise<FolderPage[]> {
  const { context, account, client, folders, isFar, pageOf, signal } = listing;
  const atOnce = isFar ? FOLDERS_AT_ONCE : 1;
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
    // The server may allow no further connection.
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
