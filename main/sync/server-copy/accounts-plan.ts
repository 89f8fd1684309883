import { hash, randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../../accounts/mail-account.ts';
import { stableJson } from '../../kit/input/json-document.ts';
import type { Agreement, Hashes } from '../settings/agreement.ts';
import type { ChooseSignIn } from './sign-in-choice.ts';

type AccountsPlan = {
  pull: MailAccount[];
  remoteAfter: MailAccount[];
  /** Lower-case addresses of mailboxes whose sign-ins stay different for now, and are compared again in the next run. */
  open: string[];
};

export function fingerprints(accounts: readonly MailAccount[]): Record<string, string> {
  const entries = accounts.map((account) => [emailOf(account), fingerprint(account)] as const);
  if (new Map(entries).size < entries.length) {
    throw new UserError('В хранилище повторяется почтовый адрес.');
  }
  return Object.fromEntries(entries);
}

/** Plans the changes on both sides. Each keeps the look of a mailbox, which is a setting. */
export async function planAccounts(
  localAccounts: readonly MailAccount[],
  serverAccounts: readonly MailAccount[],
  agreed: Agreement,
  chooseSignIn: ChooseSignIn,
): Promise<AccountsPlan> {
  const [here, there] = [fingerprints(localAccounts), fingerprints(serverAccounts)];
  const local = new Map(localAccounts.map((account) => [emailOf(account), account]));
  const remote = new Map(serverAccounts.map((account) => [emailOf(account), withoutAccountGrant(account)]));
  const pull: MailAccount[] = [];
  const open: string[] = [];

  async function plan(address: string): Promise<void> {
    const ours = local.get(address);
    const theirs = remote.get(address);
    const weChanged = here[address] !== agreed.local[address];
    const theyChanged = there[address] !== agreed.remote[address];
    if (ours && theirs) {
      if (isSameSignIn(ours, theirs) || !(weChanged || theyChanged)) return;
      const signIn = theyChanged ? await chooseSignIn(ours, theirs, !weChanged) : ours;
      if (!signIn) open.push(address);
      else if (signIn === theirs) pull.push(withLookOf(theirs, ours));
      else remote.set(address, { ...withLookOf(ours, theirs), id: theirs.id });
      return;
    }
    // An account that one side removed stays removed there, and stays on the other side.
    if (agreed.remote[address] !== undefined) return;
    if (ours && weChanged) remote.set(address, { ...ours, id: randomUUID() });
    if (theirs && agreed.local[address] === undefined) pull.push(theirs);
  }

  await Promise.all([...new Set([...local.keys(), ...remote.keys()])].sort().map(plan));
  return { pull, remoteAfter: [...remote.values()], open };
}

/** Returns what both sides agree on now. For the accounts in `open`, the former agreement stays. */
export const agreedAccounts = (
  former: Agreement,
  localAccounts: readonly MailAccount[],
  serverAccounts: readonly MailAccount[],
  open: readonly string[],
): Agreement => ({
  local: withFormer(fingerprints(localAccounts), former.local, open),
  remote: withFormer(fingerprints(serverAccounts), former.remote, open),
});

function withFormer(hashes: Hashes, former: Hashes, names: readonly string[]): Hashes {
  const others = Object.entries(hashes).filter(([name]) => !names.includes(name));
  return Object.fromEntries([...others, ...Object.entries(former).filter(([name]) => names.includes(name))]);
}

export const isSameSignIn = (one: MailAccount, other: MailAccount | undefined) =>
  other !== undefined && isSetUpAlike(withLookOf(one, other), other);

export const isSetUpAlike = (one: MailAccount, other: MailAccount) => fingerprint(one) === fingerprint(other);

function fingerprint(account: MailAccount): string {
  const { id, cloudConnection, ...rest } = withoutAccountGrant(account);
  const compared = {
    ...rest,
    email: emailOf(account),
    // The service changes the other members of a connection by itself, so they are no changes of the user.
    ...(cloudConnection && { cloudConnection: { id: cloudConnection.id, ownerId: cloudConnection.ownerId } }),
  };
  return hash('sha256', stableJson(compared));
}

/** Returns the address as it is compared. */
export function emailOf({ email }: Pick<MailAccount, 'email'>): string {
  return email.toLowerCase();
}
