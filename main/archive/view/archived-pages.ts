import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ListPosition } from '../../../shared/mail/listing.ts';
import type {
  AcrossFoldersOptions,
  FolderPage,
  FolderPages,
  ListedMessages,
  ListingOptions,
  MessagePage,
} from '../../mail/access/mail-access.ts';
import { isCompleteFolder } from '../store/archive-folder-state.ts';
import {
  asListed,
  type LocalFolder,
  type LocalMail,
  localCatalog,
  localFolder,
  localStates,
  presentPath,
  withPresentPaths,
} from './archive-trust.ts';
import { archivedInboxUnread } from './archived-folders.ts';
import { countAcrossFolders, countedMessages } from './conversation-sizes.ts';
import { type FindInTexts, searchFolder } from './local-search.ts';
import type { TextSearch } from './text-search.ts';

const FOLDER_PAGE = 20;

type Completeness = {
  /** An unfinished copy may answer too. */
  allowsPartial: boolean;
  /** The server has failed. A listing that it began may be continued, but not started again from the top. */
  isFallback?: boolean;
};

/** Lists messages from the local archive. Returns null if the archive isn't complete enough for the request. */
export function createArchivedPages(local: LocalMail, searchTexts: TextSearch, onChange: () => void) {
  const { archive } = local;

  async function page(
    account: MailAccount,
    { catalog, path, state }: LocalFolder,
    { search = {}, inboxStatus }: ListedMessages,
    findInTexts: FindInTexts,
    limit: number | undefined,
    position: ListPosition | undefined,
  ): Promise<MessagePage> {
    const { uidValidity, backfillTo } = state;
    const reset = position !== undefined && position.uidValidity !== uidValidity;
    const start = reset ? undefined : position;
    const stored = await searchFolder(
      (place) => archive.listPage(account.id, path, uidValidity, place),
      { beforeUid: start?.beforeUid, beforeDate: start?.beforeDate, limit },
      search,
      findInTexts,
    );
    const messages = stored.messages.map((summary) => asListed(summary, catalog, state));
    const last = messages.at(-1);
    const hasMore = stored.hasMore || backfillTo > 0;
    const isDated = stored.dateOrdered && last && !Number.isNaN(Date.parse(last.date));
    return {
      messages,
      next:
        hasMore && last
          ? { beforeUid: last.uid, uidValidity, ...(isDated && { beforeDate: last.date }) }
          : null,
      reset,
      inboxUnread: inboxStatus ? archivedInboxUnread(catalog) : null,
      cached: true,
    };
  }

  return {
    async cachedMessagePage(
      account: MailAccount,
      options: ListingOptions,
      { allowsPartial, isFallback }: Completeness,
    ): Promise<MessagePage | null> {
      const folder = await localFolder(local, account, options, isFallback);
      if (!folder) return null;
      const { state, catalog } = folder;
      const { position, limit, search } = options;
      if (isFallback && position && position.uidValidity !== state.uidValidity) return null;
      if (search && !allowsPartial && !isCompleteFolder(state)) return null;
      const listed = await page(account, folder, options, searchTexts(search?.query), limit, position);
      if (state.backfillTo > 0 && listed.messages.length === 0 && !allowsPartial) return null;
      const listing = { account, options, archived: { catalog }, onChange };
      const messages = await countedMessages(local, listed.messages, listing);
      return { ...listed, messages: withPresentPaths(local, account, messages) };
    },

    /** Returns a page of each folder, or only of the folders in `paths`. */
    async cachedFolderPages(
      account: MailAccount,
      options: AcrossFoldersOptions,
      { allowsPartial, isFallback }: Completeness,
      paths?: ReadonlySet<string>,
    ): Promise<FolderPages | null> {
      const catalog = await localCatalog(local, account, isFallback);
      if (!catalog) return null;
      // Called once for all folders: each call cancels searches for other words, so a later call of an outdated
      // search would cancel the newer one.
      const findInTexts = searchTexts(options.search?.query);
      const present = new Map(catalog.map(({ path }) => [path, presentPath(local, account, path)]));
      const selected = catalog.filter(({ path }) => {
        const now = present.get(path) ?? null;
        return now !== null && (!paths || paths.has(now));
      });
      const folders = selected.map(({ path }) => path);
      const states = await localStates(local, account, folders);
      const isComplete = (path: string) => {
        const state = states.get(path);
        return state !== undefined && isCompleteFolder(state);
      };
      if (!allowsPartial && !folders.every(isComplete)) return null;
      const pages: FolderPage[] = [];
      for (const path of folders) {
        const state = states.get(path);
        const listed = present.get(path) ?? path;
        const position = options.positions.get(listed);
        const isOfOtherVersion = position && position.uidValidity !== state?.uidValidity;
        if (!state?.ready || (isFallback && isOfOtherVersion)) continue;
        if (position === null) {
          pages.push({ path: listed, position });
          continue;
        }
        pages.push({
          path: listed,
          position,
          page: await page(account, { catalog, path, state }, options, findInTexts, FOLDER_PAGE, position),
        });
      }
      if (allowsPartial && selected.length > 0 && !pages.some((entry) => entry.page)) return null;
      const listing = { account, options, archived: { catalog }, onChange };
      const counted = await countAcrossFolders(local, pages, listing);
      return {
        pages: counted.map(({ page, ...entry }) => ({
          ...entry,
          ...(page && { page: { ...page, messages: withPresentPaths(local, account, page.messages) } }),
        })),
        inboxUnread: options.inboxStatus ? archivedInboxUnread(catalog) : null,
        cached: true,
      };
    },
  };
}
