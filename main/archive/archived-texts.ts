import type { MessageSummary } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { readArchivedText } from '../services/mail/letter/stored-letter.ts';
import type { ListingOptions } from '../services/mail/mail-provider.ts';
import type { LocalMail } from './archive-trust.ts';
import { unlessDamaged } from './local-copies.ts';

/** In UTF-16 code units. The texts are only ever in memory. */
const MAX_KEPT = 32 * 1024 * 1024;

export type ArchivedTexts = ReturnType<typeof createArchivedTexts>;

/** The texts of stored letters for a search. Those read last are kept, because the next search needs them again. */
export function createArchivedTexts(local: LocalMail) {
  const kept = new Map<string, string>();
  let length = 0;
  let currentQuery: string | undefined;

  function keep(key: string, text: string): void {
    kept.set(key, text);
    length += text.length;
    for (const [oldest, oldText] of kept) {
      if (length <= MAX_KEPT) return;
      kept.delete(oldest);
      length -= oldText.length;
    }
  }

  async function read(summary: MessageSummary): Promise<string> {
    const { accountId, folder, uidValidity, uid } = summary;
    const key = JSON.stringify([accountId, folder, uidValidity, uid]);
    const known = kept.get(key);
    if (known !== undefined) return known;
    const text = await unlessDamaged(local, summary, async () => {
      const source = await local.archive.openRaw(summary);
      return source && readArchivedText(source);
    });
    keep(key, text ?? '');
    return text ?? '';
  }

  return {
    /** Whoever searched for something else before has stopped waiting for it. */
    reader({ query }: ListingOptions): (summary: MessageSummary) => Promise<string> {
      if (query) currentQuery = query;
      return async (summary) => {
        if (query !== currentQuery) throw new UserError('Поиск прерван.', { code: 'ARCHIVE_CANCELLED' });
        return read(summary);
      };
    },
  };
}
