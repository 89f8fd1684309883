import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../accounts/mail-account.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { type AutoSyncPlan, fingerprints, isSameMailbox } from './planner/account-auto-sync.ts';
import type { Compared, SettingsPlan } from './settings/single-things.ts';
import { refFor } from './settings/sync-settings.ts';

const PATIENCE_MS = 15_000;

/** A plan whose `conflicts` are left to the user. */
export type MailboxPlan = AutoSyncPlan & {
  /** Lower-case addresses of mailboxes that stay different for now, and must be looked at again. */
  open: string[];
};
type ChooseSignIn = (ours: MailAccount, theirs: MailAccount) => Promise<MailAccount | undefined>;

/**
 * Between two sign-ins for one mailbox its server decides, and nobody is asked: ours stays, and goes to the others, when it
 * opens the mailbox; else theirs is taken over when that does. While the server says nothing of use, there is no answer.
 */
export function createSignInChoice(testConnection: MailProvider['testConnection']): ChooseSignIn {
  /** Never tried again: a server locks a mailbox after too many wrong passwords. */
  const refused = new Set<string>();

  async function opens(account: MailAccount): Promise<boolean | undefined> {
    const [signIn = ''] = Object.values(fingerprints([account]));
    if (refused.has(signIn)) return false;
    try {
      await testConnection(account, undefined, AbortSignal.timeout(PATIENCE_MS));
      return true;
    } catch (error) {
      if (errorCode(error) !== 'MAIL_CONNECTION_CHECK') return undefined;
      const { protocol, authenticationFailed } = error as {
        protocol?: string;
        authenticationFailed?: boolean;
      };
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

/** Settles the mailboxes that both sides changed, as far as that goes without the user. */
export async function settleMailboxes(
  plan: AutoSyncPlan,
  accounts: readonly MailAccount[],
  { pull, push, conflicts }: SettingsPlan,
  chooseSignIn: ChooseSignIn,
): Promise<MailboxPlan> {
  const settled: MailboxPlan = { ...plan, pull: [...plan.pull], conflicts: [], open: [] };
  const settle = async (email: string) => {
    const address = email.toLowerCase();
    const isIt = (account: MailAccount) => account.email.toLowerCase() === address;
    const [ours, theirs] = [accounts.find(isIt), plan.remoteAfter.find(isIt)];
    if (!ours || !theirs) return;
    const isOneSignIn = isSameMailbox(withLookOf(ours, theirs), theirs);
    const signIn = isOneSignIn ? theirs : await chooseSignIn(ours, theirs);
    const ref = refFor(ours);
    const lookIn = ({ mailboxes }: Compared, own: MailAccount) => (mailboxes ? (mailboxes[ref] ?? {}) : own);
    const next = withLookOf(signIn ?? ours, lookIn(pull, ours));
    const nextThere = withLookOf(signIn ?? theirs, lookIn(push, theirs));
    if (!isSameMailbox(next, ours)) settled.pull.push([address, withoutAccountGrant(next)]);
    if (!isSameMailbox(nextThere, theirs)) {
      const pushed = { ...withoutAccountGrant(nextThere), id: theirs.id };
      settled.remoteAfter = settled.remoteAfter.map((account) => (isIt(account) ? pushed : account));
      settled.needsPush = true;
    }
    const isQuestion = conflicts.some((name) => name.startsWith(`mailboxes\n${ref}`));
    if (isQuestion) settled.conflicts.push(email);
    if (isQuestion || !signIn) settled.open.push(address);
  };
  await Promise.all(plan.conflicts.map(settle));
  return settled;
}
