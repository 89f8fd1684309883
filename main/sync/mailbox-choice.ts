import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../accounts/mail-account.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { type AutoSyncPlan, fingerprints, isSetUpAlike } from './account-auto-sync.ts';
import { refFor } from './settings/settings-in-copy.ts';
import type { Compared, SettingsPlan } from './settings/single-things.ts';

const PATIENCE_MS = 15_000;
/** A server locks a mailbox after too many wrong passwords, but one that it refused may be the right one some day. */
const REFUSAL_COUNTS_MS = 3_600_000;

/** A plan whose `conflicts` are left to the user. */
export type MailboxPlan = AutoSyncPlan & {
  /** Lower-case addresses of mailboxes that stay different for now, and must be looked at again. */
  open: string[];
};
type CheckFailure = { protocol?: string; authenticationFailed?: boolean };
/** `isNewer`: only theirs has changed. */
type ChooseSignIn = (
  ours: MailAccount,
  theirs: MailAccount,
  isNewer: boolean,
) => Promise<MailAccount | undefined>;

/**
 * Between two sign-ins for one mailbox its server decides, and nobody is asked: the newer one stays on both sides, or ours where
 * both are new, unless only the other opens the mailbox. While the server says nothing of use, there is no answer.
 */
export function createSignInChoice(testConnection: MailProvider['testConnection']): ChooseSignIn {
  /** Until when a sign-in isn't tried again. */
  const refused = new Map<string, number>();

  async function opens(account: MailAccount): Promise<boolean | undefined> {
    const [signIn = ''] = Object.values(fingerprints([withLookOf(account, {})]));
    if (!isPauseOver(refused.get(signIn) ?? 0, REFUSAL_COUNTS_MS)) return false;
    try {
      await testConnection(account, undefined, AbortSignal.timeout(PATIENCE_MS));
      return true;
    } catch (error) {
      if (errorCode(error) !== 'MAIL_CONNECTION_CHECK') return undefined;
      const { protocol, authenticationFailed }: CheckFailure = error as object;
      // The mail could be read before anything was tried for sending.
      if (protocol === 'SMTP') return true;
      if (!authenticationFailed) return undefined;
      refused.set(signIn, Date.now() + REFUSAL_COUNTS_MS);
      return false;
    }
  }

  return async (ours, theirs, isNewer) => {
    // Neither takes the place of a sign-in that this computer has.
    if (!theirs.password || ours.cloudConnection) return theirs;
    for (const account of isNewer ? [theirs, ours] : [ours, theirs]) {
      const isOpen = await opens({ ...account, id: ours.id });
      if (isOpen !== false) return isOpen ? account : undefined;
    }
    return undefined;
  };
}

/**
 * Settles the mailboxes that the two sides have differently, as far as that goes without the user. What a mailbox is called
 * and how it is opened are changed apart from each other.
 */
export async function settleMailboxes(
  plan: AutoSyncPlan,
  { ours, theirs }: { ours: readonly MailAccount[]; theirs: readonly MailAccount[] },
  { pull, push, conflicts }: SettingsPlan,
  chooseSignIn: ChooseSignIn,
): Promise<MailboxPlan> {
  const settled: MailboxPlan = { ...plan, pull: [...plan.pull], conflicts: [], open: [] };
  const settle = async (own: MailAccount) => {
    const address = own.email.toLowerCase();
    const isIt = ({ email }: MailAccount) => email.toLowerCase() === address;
    const other = theirs.find(isIt);
    const after = plan.remoteAfter.find(isIt);
    if (!other || !after || isSetUpAlike(own, other)) return;
    const isDisputed = plan.conflicts.includes(own.email);
    const isPulled = plan.pull.some(([pulled]) => pulled === address);
    if (!isDisputed && !isPulled && isSetUpAlike(after, other)) return;

    const hasOtherSignIn = !isSetUpAlike(withLookOf(own, other), other);
    const mayBeTheirs = hasOtherSignIn && (isDisputed || isPulled);
    const signIn = mayBeTheirs ? await chooseSignIn(own, other, isPulled) : own;
    const ref = refFor(own);
    const lookIn = ({ mailboxes }: Compared, side: MailAccount) =>
      mailboxes ? (mailboxes[ref] ?? {}) : side;
    const here = withLookOf(signIn ?? own, lookIn(pull, own));
    const there = { ...withoutAccountGrant(withLookOf(signIn ?? other, lookIn(push, other))), id: other.id };
    settled.pull = settled.pull.filter(([pulled]) => pulled !== address);
    if (!isSetUpAlike(here, own)) settled.pull.push([address, withoutAccountGrant(here)]);
    settled.remoteAfter = settled.remoteAfter.map((account) => (isIt(account) ? there : account));
    const isQuestion = conflicts.some((name) => name.startsWith(`mailboxes\n${ref}`));
    if (isQuestion) settled.conflicts.push(own.email);
    if (isQuestion || !signIn) settled.open.push(address);
  };
  await Promise.all(ours.map(settle));
  const [before, after] = [fingerprints(theirs), fingerprints(settled.remoteAfter)];
  return { ...settled, needsPush: Object.keys(after).some((address) => after[address] !== before[address]) };
}
