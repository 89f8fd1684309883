import type { MailAccount } from '../../shared/accounts/account.ts';
import { accountsInGroup } from '../../shared/accounts/account-group.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { CursorListing, MailListQuery } from '../../shared/mail/listing.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { untilAborted } from '../../shared/until-aborted.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { projectMessages } from '../changes/mail-projection.ts';
import type { MessagePage } from '../mail/access/mail-access.ts';
import { isCurrentMethodRef } from '../mail/access/method-reference.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { listCursorPage } from './cursor-page.ts';
import type { ListingMail } from './merged-listing.ts';
import { listOffsetPage, type OffsetListing } from './offset-page.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  mail: ListingMail;
  queue: MailMutationQueue;
};

/** Lists messages of one or several accounts with all queued changes applied. */
export function createListingOperations({ load, mail, queue }: Dependencies) {
  /** Lists folders with a queued rename under their current name on the server. */
  const listingMail: ListingMail = {
    ...mail,
    async listMessages(account, options, signal): Promise<MessagePage | undefined> {
      const { folder = 'INBOX' } = options;
      const pathNow = async () => queue.listingFolder(await load(), account, folder);
      const renamed = { ...options, exactFolder: true, verifyMessages: undefined };
      const list = (path: string) =>
        mail.listMessages(account, path === folder ? options : { ...renamed, folder: path }, signal);
      const path = await pathNow();
      if (path === null) return { messages: [], next: null, cached: true };
      const [answer] = await Promise.allSettled([list(path)]);
      signal?.throwIfAborted();
      let page = answer.status === 'fulfilled' ? answer.value : undefined;
      if (answer.status === 'rejected' || page?.offline) {
        // The server may have renamed the folder just before this request.
        const newPath = await pathNow();
        if (newPath !== null && newPath !== path) page = await list(newPath);
        else if (answer.status === 'rejected') throw answer.reason;
      }
      if (page && !page.cached && !page.offline) queue.serverAnswered(account);
      return page;
    },
  };

  const underWay = new Map<string, AbortController>();

  /**
   * The page shows one list at a time and collects the letters of one sender at a time. A new request therefore
   * cancels the previous one, so that an abandoned search delays neither the servers nor the next request.
   */
  function endEarlier({ preferLive, cacheOnly, exactSender }: MailListQuery): AbortSignal | undefined {
    if (preferLive !== true || cacheOnly === true) return undefined;
    const purpose = exactSender === undefined ? 'list' : 'sender';
    underWay.get(purpose)?.abort(new UserError('Открыт другой список писем.'));
    const current = new AbortController();
    underWay.set(purpose, current);
    return current.signal;
  }

  async function list(input: MailListQuery, signal?: AbortSignal): Promise<CursorListing> {
    const accounts = selectedAccounts(await load(), input);
    const query = { ...input, cursor: input.cursor ?? {} };
    const byId = new Map(accounts.map((account) => [account.id, account]));
    // The archive's counts may be older than the server's latest answer.
    const askedAt = query.cacheOnly === true ? -Infinity : performance.now();
    const canVerify = (ref: MessageRef) => {
      const account = byId.get(ref.accountId);
      return account !== undefined && isCurrentMethodRef(account, ref);
    };
    const page = await listCursorPage(listingMail, accounts, query, canVerify, signal);
    const profile = await load();
    const projected = projectMessages(page, query, accounts, profile, queue);
    return query.inboxStatus === true
      ? withInboxCounts(projected, accounts, profile, queue, askedAt)
      : projected;
  }

  async function listByOffset(input: MailListQuery): Promise<OffsetListing> {
    const accounts = selectedAccounts(await load(), input);
    const page = await listOffsetPage(listingMail, accounts, input);
    // Letters with a queued move to this folder only appear on the first page.
    const isLater = Boolean(input.offset);
    const cursor = Object.fromEntries(isLater ? accounts.map(({ id }) => [id, null]) : []);
    const { folder = '', query = '' } = input;
    const request = { folder, query, cursor };
    const { messages, errors, hasMore } = projectMessages(page, request, accounts, await load(), queue);
    return { messages, errors, hasMore };
  }

  return {
    async listMessages(input) {
      const isCounted = !input.cursor && input.cacheOnly !== true && input.preferLive !== true;
      if (isCounted) return (await listByOffset(input)) as CursorListing;
      const signal = endEarlier(input);
      return untilAborted(list(input, signal), signal);
    },
  } satisfies Partial<OperationTable>;
}

/** Adds the effect of queued changes to the unread counts, also for accounts whose server didn't answer. */
function withInboxCounts(
  listing: CursorListing,
  accounts: readonly MailAccount[],
  profile: ProfileDocument,
  queue: MailMutationQueue,
  askedAt: number,
): CursorListing {
  const inboxUnread = { ...listing.inboxUnread };
  for (const account of accounts) {
    const told = inboxUnread[account.id];
    const count = told === null ? null : queue.inboxUnread(profile, account, told, askedAt);
    if (count !== null) inboxUnread[account.id] = count;
  }
  return { ...listing, inboxUnread };
}

function selectedAccounts(profile: ProfileDocument, { accountId, groupId }: MailListQuery): MailAccount[] {
  if (groupId !== undefined) {
    if (accountId) throw new UserError('Выберите почтовый аккаунт или группу.');
    return accountsInGroup(profile, groupId);
  }
  return accountId ? [findAccount(profile, accountId)] : profile.accounts;
}
