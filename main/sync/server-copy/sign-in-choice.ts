import type { MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { signInKey } from '../../accounts/mailbox-identity.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';

const PATIENCE_MS = 15_000;
/** Limits wrong attempts, which lock a mailbox, but allows a refused password to become valid later. */
const REFUSAL_COUNTS_MS = 3_600_000;

/** `prefersTheirs`: only the other side has changed the sign-in, or the user has chosen it. */
export type ChooseSignIn = (
  ours: MailAccount,
  theirs: MailAccount,
  prefersTheirs: boolean,
) => Promise<MailAccount | undefined>;

/** Lets the mail server decide between two sign-ins. It tries the preferred one first. */
export function createSignInChoice(testConnection: MailAccess['testConnection']): ChooseSignIn {
  /** The time until which a refused sign-in isn't tried again. */
  const refused = new Map<string, number>();

  async function opens(account: MailAccount): Promise<boolean | undefined> {
    const signIn = signInKey(account);
    if (!isPauseOver(refused.get(signIn) ?? 0, REFUSAL_COUNTS_MS)) return false;
    try {
      await testConnection(account, undefined, AbortSignal.timeout(PATIENCE_MS));
      return true;
    } catch (error) {
      if (errorCode(error) !== 'MAIL_CONNECTION_CHECK') return undefined;
      // SMTP is tested only after the mailbox could be read.
      if ((error as { protocol?: string }).protocol === 'SMTP') return true;
      if (refusalOf(error) !== 'sign-in') return undefined;
      refused.set(signIn, Date.now() + REFUSAL_COUNTS_MS);
      return false;
    }
  }

  return async (ours, theirs, prefersTheirs) => {
    // These accounts don't replace a sign-in of this computer.
    if (!theirs.password || ours.cloudConnection) return theirs;
    for (const account of prefersTheirs ? [theirs, ours] : [ours, theirs]) {
      const isOpen = await opens({ ...account, id: ours.id });
      if (isOpen !== false) return isOpen ? account : undefined;
    }
    return undefined;
  };
}
