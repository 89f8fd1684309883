import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { isFinal } from '../changes/retry.ts';
import { staleMailbox } from '../mail/imap/imap-values.ts';
import { isOtherLetter } from '../mail/known-letter.ts';
import type { MailProvider } from '../mail/mail-provider.ts';

/** The most UIDs that the sync service lists in one request. */
const MAX_RANGE = 48;

/**
 * Checks that the UIDs of a move still belong to the letters that the user has chosen, because the sync service moves
 * by UID alone. Flag changes aren't checked, as a wrong flag does no harm.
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
    // The service may have made the move already, so its own answer decides.
    if (errorCode(error) === 'STALE_MAILBOX' || !isFinal(error)) throw error;
  }
}

/** Returns the fewest ranges that include all these UIDs. */
function rangesOf(uids: Iterable<number>, headUid: number): [first: number, last: number][] {
  const ranges: [number, number][] = [];
  for (const uid of [...uids].filter((uid) => uid <= headUid).sort((one, other) => one - other)) {
    const range = ranges.at(-1);
    if (range && uid < range[0] + MAX_RANGE) range[1] = uid;
    else ranges.push([uid, uid]);
  }
  return ranges;
}
