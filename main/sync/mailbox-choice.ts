import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../accounts/mail-account.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { type AutoSyncPlan, fingerprints, isSetUpAlike } from './account-auto-sync.ts';
import { refFor } from './settings/settings-in-copy.ts';
import type { Compared, SettingsPlan } from './settings/single-things.ts';

const PATIENCE_MS = 15_000;

/** A plan whose `conflicts` are left to the user. */
export type MailboxPlan = AutoSyncPlan & {
  /** Lower-case addresses of mailboxes that stay different for now, and must be looked at again. */
  open: string[];
};
type CheckFailure = { protocol?: string; authenticationFailed?: boolean };
type ChooseSignIn = (ours: MailAccount, theirs: MailAccount) => Promise<MailAccount | undefined>;

/**
 * Between two sign-ins for one mailbox its server decides, and nobody is asked: ours stays, and goes to the others, when it
 * opens the mailbox; else theirs is taken over when that does. While the server says nothing of use, there is no answer.
 */
export function createSignInChoice(testConnection: MailProvider['testConnection']): ChooseSignIn {
  /** Never tried again: a server locks a mailbox after too many wrong passwords. */
  const refused = new Set<string>();

  async function opens(account: MailAccount): Promise<boolean | undefined> {
    const [signIn = ''] = Object.values(fingerprints([withLookOf(account, {})]));
    if (refused.has(signIn)) return false;
    try {
      await testConnection(account, undefined, AbortSignal.timeout(PATIENCE_MS));
      return true;
    } catch (error) {
      if (errorCode(error) !== 'MAIL_CONNECTION_CHECK') return undefined;
      const { protocol, authenticationFailed }: CheckFailure = error as object;
      // The mail could be read before anything was tried for sending.
      if (protocol === 'SMTP') return true;
      if (!authenticationFailed) return undefined;
      refused.add(signIn);
      return false;
    }
  }

  return async (ours, theirs) => {
    // Neither takes the place of a sign-in that this computer has.
    if (!theirs.password || ours.cloudConnection) return theirs;
    const isOurs = await opens(ours);
    if (isOurs !== false) return isOurs ? ours : undefined;
    return (await opens({ ...theirs, id: ours.id })) ? theirs : undefined;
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
    const changed = isPulled ? other : own;
    const signIn = isDisputed && hasOtherSignIn ? await chooseSignIn(own, other) : changed;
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
