import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { refusalOf, SERVER_LIMIT } from '../../kit/mail-refusal.ts';
import type {
  AcrossFoldersOptions,
  FolderPages,
  ListedMessages,
  ListingOptions,
  MailAccess,
  MessagePage,
} from '../../mail/access/mail-access.ts';
import { type LocalMail, localCatalog } from './archive-trust.ts';
import { archivedInboxUnread } from './archived-folders.ts';
import { createArchivedPages } from './archived-pages.ts';
import { countAcrossFolders, countedMessages } from './conversation-sizes.ts';
import type { FolderRevisions } from './folder-revisions.ts';
import { createLivePages } from './live-pages.ts';
import { SilentServers } from './silent-servers.ts';
import { createTextSearch } from './text-search.ts';

/** Besides a refused sign-in, errors that retrying won't solve soon. They are shown together with the stored page. */
const TOLD_FAILURES = ['MAIL_CLOUD_SESSION', 'MAIL_CLOUD_RECONNECT', 'GMAIL_API_RATE', SERVER_LIMIT];

/**
 * `stored`: only the archive. `server`: the server, or the archive if the server doesn't answer. `any`: the archive
 * if it is complete enough, otherwise the server.
 */
export type ListSource = { source: 'stored' | 'server' | 'any' };

type Dependencies = LocalMail & {
  remoteMail: Pick<MailAccess, 'listMessages' | 'listAcrossFolders' | 'getInboxUnreadCount'>;
  revisions: FolderRevisions;
  onChange: () => void;
};

/** Lists messages from the archive or the server, depending on the requested source and on which can answer. */
export function createArchiveListing({ archive, sync, remoteMail, revisions, onChange }: Dependencies) {
  const local = { archive, sync };
  const archived = createArchivedPages(local, createTextSearch(local), onChange);
  const live = createLivePages(local, revisions, onChange);
  const silent = new SilentServers();

  async function livePage(
    account: MailAccount,
    options: ListingOptions,
    signal?: AbortSignal,
  ): Promise<MessagePage> {
    const revision = revisions.next();
    const page = await remoteMail.listMessages(account, options, signal);
    live.reflect(account, [{ page }], revision);
    return {
      ...page,
      messages: await countedMessages(local, page.messages, { account, options, onChange }),
    };
  }

  async function liveFolderPages(
    account: MailAccount,
    options: AcrossFoldersOptions,
    signal?: AbortSignal,
  ): Promise<FolderPages> {
    const revision = revisions.next();
    const answer = await remoteMail.listAcrossFolders(account, options, signal);
    live.reflect(account, answer.pages, revision);
    const pages = await countAcrossFolders(local, answer.pages, { account, options, onChange });
    return withStoredPages(account, options, { ...answer, pages });
  }

  /**
   * Adds stored pages for the folders that the server could not list. A server that can't search for these words, as
   * Outlook in Russian, refuses them in every folder: that is told once for the account.
   */
  async function withStoredPages(
    account: MailAccount,
    options: AcrossFoldersOptions,
    answer: FolderPages,
  ): Promise<FolderPages> {
    const failed = new Set(answer.pages.flatMap(({ path, error }) => (error ? [path] : [])));
    if (failed.size === 0) return answer;
    const stored = await archived
      .cachedFolderPages(account, options, { allowsPartial: true, isFallback: true }, failed)
      .catch(() => null);
    const pages = new Map(stored?.pages.flatMap(({ path, page }) => (page ? [[path, page]] : [])));
    const refusal = answer.pages.find(({ error }) => errorCode(error) === 'SEARCH_FAILED')?.error;
    const withPage = answer.pages.map(({ error, ...entry }) => {
      const page = error ? pages.get(entry.path) : undefined;
      const isToldOnce = errorCode(error) === 'SEARCH_FAILED';
      return { ...entry, ...(error !== undefined && !isToldOnce && { error }), ...(page && { page }) };
    });
    if (pages.size > 0) return { ...answer, pages: withPage, offline: true };
    return { ...answer, pages: withPage, ...(refusal !== undefined && { error: refusal }) };
  }

  /**
   * Returns the server's answer or, if it fails, the stored one. If the server didn't answer the last time, a search
   * waits only briefly for it, unless nothing is stored.
   */
  async function liveOrStored<Answer extends { offline?: boolean; error?: unknown }>(
    { id }: MailAccount,
    { search }: ListedMessages,
    asked: Promise<Answer>,
    stored: () => Promise<Answer | null>,
    signal: AbortSignal | undefined,
  ): Promise<Answer> {
    const answer = silent.listen(id, asked, signal);
    try {
      return await (search ? silent.orSoon(id, answer) : answer);
    } catch (error) {
      answer.catch(() => {});
      // The caller has cancelled, and a search in stored mail can take long.
      signal?.throwIfAborted();
      const found = await stored();
      return found ? { ...found, offline: true, ...toldFailure(error) } : answer;
    }
  }

  return {
    async getInboxUnreadCount(account: MailAccount): Promise<number | null> {
      const catalog = sync.hasFreshFolderCatalog(account.id)
        ? await localCatalog(local, account).catch(() => null)
        : null;
      return archivedInboxUnread(catalog ?? []) ?? remoteMail.getInboxUnreadCount(account);
    },

    async listMessages(
      account: MailAccount,
      { source, ...options }: ListingOptions & ListSource,
      signal?: AbortSignal,
    ): Promise<MessagePage | undefined> {
      const stored = (allowsPartial: boolean, isFallback = false) =>
        archived.cachedMessagePage(account, options, { allowsPartial, isFallback }).catch(() => null);
      if (source === 'stored') return (await stored(true)) ?? undefined;
      if (source === 'any' && !isManagedGmail(account)) {
        return (await stored(false)) ?? livePage(account, options, signal);
      }
      const asked = livePage(account, options, signal);
      return liveOrStored(account, options, asked, () => stored(true, true), signal);
    },

    async listAcrossFolders(
      account: MailAccount,
      { source, ...options }: AcrossFoldersOptions & ListSource,
      signal?: AbortSignal,
    ): Promise<FolderPages | undefined> {
      const stored = (allowsPartial: boolean, isFallback = false) =>
        archived.cachedFolderPages(account, options, { allowsPartial, isFallback }).catch(() => null);
      if (source === 'stored') return (await stored(true)) ?? undefined;
      if (source === 'any' && !options.search?.starredOnly && !isManagedGmail(account)) {
        return (await stored(false)) ?? liveFolderPages(account, options, signal);
      }
      const asked = liveFolderPages(account, options, signal);
      const allowsPartial = source === 'server' || isManagedGmail(account);
      return liveOrStored(account, options, asked, () => stored(allowsPartial, true), signal);
    },
  };
}

function toldFailure(error: unknown): { error?: unknown } {
  const isTold = refusalOf(error) === 'sign-in' || TOLD_FAILURES.includes(errorCode(error) ?? '');
  return isTold ? { error } : {};
}
