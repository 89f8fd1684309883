import { UserError } from '../../../shared/user-error.ts';
import type { LocalMail } from './archive-trust.ts';
import { openCopy } from './local-copies.ts';
import type { FindInTexts } from './local-search.ts';

/** Searches the texts of stored messages. Only the latest query is searched for. */
export function createTextSearch(local: LocalMail) {
  let current: string | undefined;

  /** Starts a search and cancels those for other words, because the user no longer needs them. */
  return (query: string | undefined): FindInTexts => {
    if (query) current = query;
    return async (summaries) => {
      if (!query || query !== current) throw new UserError('Поиск прерван.', { code: 'ARCHIVE_CANCELLED' });
      const snippets = await local.archive.searchTexts(summaries, query);
      for (const [index, summary] of summaries.entries()) {
        // Opening the letter checks it for damage, and a damaged one is downloaded again.
        if (snippets[index] === null) (await openCopy(local, summary))?.source.destroy();
      }
      return snippets.map((snippet) => snippet ?? '');
    };
  };
}
export type TextSearch = ReturnType<typeof createTextSearch>;
