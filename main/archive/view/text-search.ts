import { UserError } from '../../../shared/user-error.ts';
import type { LocalMail } from './archive-trust.ts';
import { openCopy } from './local-copies.ts';
import type { FindInTexts } from './local-search.ts';

/** Searches the texts of stored messages for what the user looks for now. */
export function createTextSearch(local: LocalMail) {
  let current: string | undefined;

  /** Ends every search for something else: nobody waits for it any more. */
  return (query: string | undefined): FindInTexts => {
    if (query) current = query;
    return async (summaries) => {
      if (!query || query !== current) throw new UserError('Поиск прерван.', { code: 'ARCHIVE_CANCELLED' });
      const snippets = await local.archive.searchTexts(summaries, query);
      for (const [index, summary] of summaries.entries()) {
        // Opening it finds out whether it is damaged, and has it replaced then.
        if (snippets[index] === null) (await openCopy(local, summary))?.source.destroy();
      }
      return snippets.map((snippet) => snippet ?? '');
    };
  };
}
export type TextSearch = ReturnType<typeof createTextSearch>;
