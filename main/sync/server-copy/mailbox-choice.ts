import type { MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { type MailboxLook, withLookOf, withoutAccountGrant } from '../../accounts/mail-account.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { MailProvider } from '../../mail/mail-provider.ts';
import { refFor } from '../settings/stored-settings.ts';
import { type AccountsPlan, type DifferingAccount, fingerprints, isSetUpAlike } from './account-auto-sync.ts';

const PATIENCE_MS = 15_000;
/** Limits wrong attempts, which lock a mailbox, but allows a refused password to become valid later. */
const REFUSAL_COUNTS_MS = 3_600_000;

export type MailboxPlan = Omit<AccountsPlan, 'differing'> & {
  /** Addresses of the mailboxes that the user must decide about, spelled as on this computer. */
  conflicts: string[];
  /** Lower-case addresses of mailboxes that stay different for now and are compared again in the next run. */
  open: string[];
};
/** `prefersTheirs`: only the other side has changed the sign-in, or the user has chosen it. */
export type ChooseSignIn = (
  ours: MailAccount,
  theirs: MailAccount,
  prefersTheirs: boolean,
) => Promise<MailAccount | undefined>;

/** Lets the mail server decide between two sign-ins. It tries the preferred one first. */
export function createSignInChoice(testConnection: MailProvider['testConnection']): ChooseSignIn {
  /** The time until which a refused sign-in isn't tried again. */
  const refused = new Map<string, number>();

  async function opens(account: MailAccount): Promise<boolean | undefined> {
    const [signIn = ''] = Object.values(fingerprints([withLookOf(account, {})]));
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

/** Settles mailboxes that differ, and leaves the rest to the user. Look and sign-in are merged separately. */
export async function settleMailboxes(
  { differing, ...plan }: AccountsPlan,
  looks: { open: readonly string[]; of(side: 'here' | 'there', account: MailAccount): MailboxLook },
  chooseSignIn: ChooseSignIn,
): Promise<MailboxPlan> {
  const settled: MailboxPlan = { ...plan, conflicts: [], open: [] };
  const settle = async ({ ours, theirs, changedBy }: DifferingAccount) => {
    const mayGiveWay = changedBy !== 'us' && !isSetUpAlike(withLookOf(ours, theirs), theirs);
    const signIn = mayGiveWay ? await chooseSignIn(ours, theirs, changedBy === 'them') : ours;
    const ref = refFor(ours);
    const here = withLookOf(signIn ?? ours, looks.of('here', ours));
    const there = withLookOf(signIn ?? theirs, looks.of('there', theirs));
    const address = ours.email.toLowerCase();
    if (!isSetUpAlike(here, ours)) settled.pull.push([address, withoutAccountGrant(here)]);
    settled.remoteAfter[settled.remoteAfter.indexOf(theirs)] = { ...there, id: theirs.id };
    const isQuestion = looks.open.some((address) => address.startsWith(`mailboxes\n${ref}`));
    if (isQuestion) settled.conflicts.push(ours.email);
    if (isQuestion || !signIn) settled.open.push(address);
  };
  await Promise.all(differing.map(settle));
  return settled;
}
