/*
 * Serves callers that page by number, although the accounts themselves can only be read from
 * cursor to cursor. Each account is read from its start until it has enough messages, all accounts
 * at the same time, and their parts are merged into one listing, newest first.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import { type CursorListing, type MailListQuery, newestFirst } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { fail } from '../kit/input/mail-input.ts';
import { listCursorPage } from './cursor-page.ts';
import { emptyListing, type ListingMail } from './merged-listing.ts';

const PAGE_SIZE = 60;
const MAX_OFFSET = 1_000_000;

/** The fields returned to callers that page by number. */
export type OffsetListing = Pick<CursorListing, 'messages' | 'errors' | 'hasMore'>;

/** Returns the messages after the newest `offset` ones of each account. Reads all pages before them too. */
export async function listOffsetPage(
  mail: ListingMail,
  accounts: readonly MailAccount[],
  { folder, query, offset = 0 }: MailListQuery,
): Promise<CursorListing> {
  if (!Number.isInteger(offset) || offset < 0 || offset > MAX_OFFSET) fail('Некорректный диапазон писем');
  const search = { ...(folder !== undefined && { folder }), ...(query !== undefined && { query }) };
  const listing = emptyListing();

  async function addAccount(account: MailAccount): Promise<void> {
    const found: MessageSummary[] = [];
    let cursor: MailListQuery['cursor'] = {};
    // With an offset of 60, an account is read until it has 120 messages or no further page.
    while (cursor && found.length < offset + PAGE_SIZE) {
      const page: CursorListing = await listCursorPage(mail, [account], { ...search, cursor });
      listing.errors.push(...page.errors);
      // An error drops the messages found so far in this account, but the other accounts still add
      // theirs.
      if (page.errors.length > 0) return;
      found.push(...page.messages);
      cursor = page.nextCursor[account.id] ? page.nextCursor : undefined;
    }
    listing.messages.push(...found.slice(offset, offset + PAGE_SIZE));
    // One account with more is enough. If 75 messages were found at offset 0 and no page follows,
    // 15 are still left to show.
    listing.hasMore ||= cursor !== undefined || found.length > offset + PAGE_SIZE;
  }

  await Promise.all(accounts.map(addAccount));
  // The page size applies to each account, so three accounts can return up to 180 messages.
  return { ...listing, messages: newestFirst(listing.messages) };
}
