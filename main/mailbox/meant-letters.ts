import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import { isFinal } from '../changes/retry.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { requireKnownInWindow } from '../mail/present-letters.ts';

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
      (window) => requireKnownInWindow(window, letters),
      signal,
    );
  } catch (error) {
    // The service may have made the move already, so its own answer decides.
    if (errorCode(error) === 'STALE_MAILBOX' || !isFinal(error)) throw error;
  }
}
