import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { MailFolder } from '../../../shared/mail/folder.ts';
import { applyFolderChanges } from '../../changes/folder-changes.ts';
import { folderPlans } from '../../changes/folder-paths.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';
import { type LocalMail, localCatalog } from './archive-trust.ts';
import { archivedFolder } from './archived-folders.ts';

/** How long to wait for the server's current counts before using stored ones. */
const PATIENCE_MS = 1_000;

type Dependencies = LocalMail & {
  remoteMail: Pick<MailAccess, 'listFolders'>;
  /** Returns true if the download is paused. The stored counts are then outdated. */
  loadPaused: () => Promise<boolean>;
};

/** Lists folders from the archive while it is kept up to date, otherwise from the server. */
export function createFolderListing({ archive, sync, remoteMail, loadPaused }: Dependencies) {
  const startedAt = Date.now();
  const countedAt = new Map<string, number>();

  async function storedFolders(account: MailAccount, isFallback = false): Promise<MailFolder[] | undefined> {
    const catalog = await localCatalog({ archive, sync }, account, isFallback).catch(() => null);
    if (!catalog) return undefined;
    countedAt.set(account.id, sync.folderCatalogAskedAt?.(account.id) ?? startedAt);
    return applyFolderChanges(
      catalog.map(archivedFolder),
      folderPlans(sync.changesSinceCatalog?.(account.id) ?? []),
    );
  }

  async function liveFolders(account: MailAccount, signal?: AbortSignal): Promise<MailFolder[]> {
    const askedAt = Date.now();
    const folders = await remoteMail.listFolders(account, signal);
    countedAt.set(account.id, askedAt);
    // Only the downloader needs the version.
    return folders.map(({ version: _, ...folder }) => folder);
  }

  return {
    async listFolders(account: MailAccount, signal?: AbortSignal): Promise<MailFolder[]> {
      const isGmail = isManagedGmail(account);
      const isPaused = !isGmail && (await loadPaused());
      const known = isGmail || isPaused ? undefined : await storedFolders(account);
      if (known) return known;
      const live = liveFolders(account, signal);
      const inTime = isPaused ? waitAtMost(PATIENCE_MS, live) : live;
      const listed = await inTime.catch(() => undefined);
      return listed ?? (await storedFolders(account, true)) ?? live;
    },

    /** Returns when the counts in the last folder list were requested, by `Date.now()`. */
    folderCountsAskedAt: (accountId: string): number => countedAt.get(accountId) ?? startedAt,
  };
}
