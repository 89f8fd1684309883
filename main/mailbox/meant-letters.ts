import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { isFinal } from '../changes/retry.ts';
import { staleMailbox } from '../mail/imap/imap-values.ts';
import { isOtherLetter } from '../mail/known-letter.ts';
import type { MailProvider } from '../mail/mail-provider.ts';

/** The sync service answers for so many numbers at once. */
const MAX_RANGE = 48;

/**
 * Makes sure that the numbers of a move still mean the letters that the user has chosen. The sync service moves by number alone.
 * A wrong mark does no harm, so that for those nobody is asked.
 */
export async function requireMeantLetters(
  mail: Pick<MailProvider, 'withArchiveMailbox'>,
  account: MailAccount,
  { input, messages, letters = new Map() }: MailMutationJob,
  signal: AbortSignal,
): Promise<void> {
  if (letters.size === 0 || !('folder' in input) || !messages?.some(({ target }) => target)) return;
  try {
    await mail.withArchiveMailbox(
      account,
      input.folder,
      async ({ list, headUid }) => {
        for (const [first, last] of rangesOf(letters.keys(), headUid)) {
          for (const row of await list(first, last)) {
            const known = letters.get(row.uid);
            if (known && isOtherLetter(known, row)) staleMailbox();
          }
        }
      },
      signal,
    );
  } catch (error) {
    // The service may have made the move already, and knows best what came of it.
    if (errorCode(error) === 'STALE_MAILBOX' || !isFinal(error)) throw error;
  }
}

/** The fewest ranges that hold all these numbers of a folder. */
function rangesOf(uids: Iterable<number>, headUid: number): [first: number, last: number][] {
  const ranges: [number, number][] = [];
  for (const uid of [...uids].filter((uid) => uid <= headUid).sort((one, other) => one - other)) {
    const range = ranges.at(-1);
    if (range && uid < range[0] + MAX_RANGE) range[1] = uid;
    else ranges.push([uid, uid]);
  }
  return ranges;
}
