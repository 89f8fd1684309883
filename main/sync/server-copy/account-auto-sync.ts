import { createHash, randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../../accounts/mail-account.ts';
import { sameJson, stableJson } from '../../kit/input/json-document.ts';

/** The hashes on both sides at the last agreement, by address or by the name of a setting. */
export type Baseline = { local: Record<string, string>; remote: Record<string, string> };

/** The state of automatic sync; absent while it is off. */
export type AutoSyncState = {
  status: 'ready' | 'conflict' | 'error';
  base?: Baseline;
  settingsBase?: Baseline;
  /** True once accounts that only this computer had were published. Later only their changes are. */
  published?: true;
  lastSynced?: string;
  /** With status `conflict`: the account addresses and section labels that both sides changed. */
  conflicts?: string[];
  settingsConflicts?: string[];
  /** With status `error`: the number of failed runs in a row, at most 6. */
  failures?: number;
  /** Unix time in milliseconds. */
  retryAt?: number;
  error?: string;
  /** Written by old versions of the program. */
  passphrase?: string;
};

export type IncomingAccounts = (readonly [address: string, account: MailAccount])[];

/** A mailbox that is set up differently on the two sides, and the side that changed it since the last agreement. */
export type DifferingAccount = {
  ours: MailAccount;
  theirs: MailAccount;
  changedBy: 'us' | 'them' | 'both';
};

export type AccountsPlan = {
  localBefore: Record<string, string>;
  pull: IncomingAccounts;
  remoteAfter: MailAccount[];
  differing: DifferingAccount[];
};

export function fingerprints(accounts: readonly MailAccount[]): Record<string, string> {
  const entries = accounts.map((account) => [addressOf(account), fingerprint(account)] as const);
  if (new Map(entries).size < entries.length) {
    throw new UserError('В хранилище повторяется почтовый адрес.');
  }
  return Object.fromEntries(entries);
}

/** Plans the changes on both sides. With `keepsUnchanged`, accounts new to the server are published once changed. */
export function planAccounts(
  localAccounts: readonly MailAccount[],
  serverAccounts: readonly MailAccount[],
  base: Baseline = { local: {}, remote: {} },
  keepsUnchanged = true,
): AccountsPlan {
  const localBefore = fingerprints(localAccounts);
  const remoteBefore = fingerprints(serverAccounts);
  const local = new Map(localAccounts.map((account) => [addressOf(account), account]));
  const remote = new Map(serverAccounts.map((account) => [addressOf(account), withoutAccountGrant(account)]));
  const pull: IncomingAccounts = [];
  const differing: DifferingAccount[] = [];

  for (const address of [...new Set([...local.keys(), ...remote.keys()])].sort()) {
    const ours = local.get(address);
    const theirs = remote.get(address);
    if (localBefore[address] === remoteBefore[address]) continue;
    const weChanged = localBefore[address] !== base.local[address];
    const theyChanged = remoteBefore[address] !== base.remote[address];
    if (ours && theirs) {
      const changedBy = theyChanged ? (weChanged ? 'both' : 'them') : 'us';
      if (weChanged || theyChanged) differing.push({ ours, theirs, changedBy });
      continue;
    }
    // An account that one side removed stays removed there, and stays on the other side.
    if (base.remote[address] !== undefined) continue;
    if (ours && (weChanged || !keepsUnchanged)) {
      remote.set(address, { ...ours, id: randomUUID() });
    }
    if (theirs && base.local[address] === undefined) pull.push([address, theirs]);
  }
  return { localBefore, pull, remoteAfter: [...remote.values()], differing };
}

/** Returns the baseline after the user has reviewed the server copy: every difference shown counts as settled. */
export function reviewedBaseline(
  previous: Baseline | undefined,
  localAccounts: readonly MailAccount[],
  serverAccounts: readonly MailAccount[],
): Baseline {
  const remote = fingerprints(serverAccounts);
  const reviewed = Object.keys({ ...previous?.remote, ...remote });
  return { local: withFormer(previous?.local, fingerprints(localAccounts), reviewed), remote };
}

/** Returns the hashes, with those of `former` for the named accounts. */
export function withFormer(
  hashes: Record<string, string> = {},
  former: Record<string, string> = {},
  names: readonly string[],
): Record<string, string> {
  const others = Object.entries(hashes).filter(([name]) => !names.includes(name));
  return Object.fromEntries([...others, ...Object.entries(former).filter(([name]) => names.includes(name))]);
}

export function mergeLocalAccounts(
  localAccounts: readonly MailAccount[],
  pull: IncomingAccounts,
): MailAccount[] {
  const incoming = new Map(pull);
  const merged = localAccounts.map((account) => {
    const pulled = incoming.get(addressOf(account));
    incoming.delete(addressOf(account));
    return pulled ? preserveLocalOAuthGrant({ ...pulled, id: account.id }, account) : account;
  });
  return [...merged, ...[...incoming.values()].map((account) => ({ ...account, id: randomUUID() }))];
}

/** Returns the incoming account as it is stored here, with this computer's own sign-in if that still fits. */
export function preserveLocalOAuthGrant(incoming: MailAccount, local: MailAccount | undefined): MailAccount {
  const hasSameAddress = local !== undefined && addressOf(local) === addressOf(incoming);
  const isSameKind = hasSameAddress && local.provider === incoming.provider;
  // Browser sign-ins don't travel, so taking the incoming account would replace a working password by nothing.
  const losesSignIn = isSameKind && Boolean(local?.password && incoming.oauth);
  // The connection for all devices has ended, and another computer has since set a password.
  if (local?.cloudConnection?.status === 'disconnected' && hasSameAddress && incoming.password)
    return incoming;
  if (local?.cloudConnection || (local && losesSignIn)) {
    return isSameKind ? withLookOf(local, incoming) : local;
  }
  if (!local?.oauth || !incoming.oauth || !isSameKind) return incoming;
  const isSameSignIn = sameJson(incoming.oauth, withoutAccountGrant(local).oauth);
  return isSameSignIn ? { ...incoming, oauth: local.oauth } : incoming;
}

export const isSetUpAlike = (one: MailAccount, other: MailAccount) => fingerprint(one) === fingerprint(other);

function fingerprint(account: MailAccount): string {
  const { id, cloudConnection, ...rest } = withoutAccountGrant(account);
  return hashJson({
    ...rest,
    email: addressOf(account),
    // The service changes the other members of a connection by itself, so they are no changes of the user.
    ...(cloudConnection && { cloudConnection: { id: cloudConnection.id, ownerId: cloudConnection.ownerId } }),
  });
}

function hashJson(value: unknown): string {
  return createHash('sha256').update(stableJson(value)).digest('hex');
}

function addressOf({ email }: Pick<MailAccount, 'email'>): string {
  return email.toLowerCase();
}
