import { createHash, randomUUID } from 'node:crypto';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../accounts/mail-account.ts';
import { sameJson, stableJson } from '../kit/json-document.ts';

/** What both sides held when they last agreed: a hash by address, or by the name of a section. */
export type Baseline = { local: Record<string, string>; remote: Record<string, string> };

/** Where automatic sync stands. It is absent while automatic sync is off. */
export type AutoSyncState = {
  status: 'ready' | 'conflict' | 'error';
  base?: Baseline;
  settingsBase?: Baseline;
  /** What only this computer had has gone out, or is not to. From then on only its changes do. */
  published?: true;
  lastSynced?: string;
  /** With a conflict: the addresses of accounts, and the labels of sections, that both sides changed. */
  conflicts?: string[];
  settingsConflicts?: string[];
  /** With an error: how many runs failed in a row, 6 at most. */
  failures?: number;
  /** Unix time in milliseconds. */
  retryAt?: number;
  error?: string;
  /** Left by an old version of the program. */
  passphrase?: string;
};

/** Each with its address in lower case. */
export type IncomingAccounts = (readonly [address: string, account: MailAccount])[];

/** A mailbox that both sides have, set up in two ways, and who has changed it since they agreed. */
export type DifferingAccount = {
  ours: MailAccount;
  theirs: MailAccount;
  changedBy: 'us' | 'them' | 'both';
};

export type AccountsPlan = {
  /** What the plan was made from. */
  localBefore: Record<string, string>;
  pull: IncomingAccounts;
  /** The accounts of the server copy after this run. */
  remoteAfter: MailAccount[];
  differing: DifferingAccount[];
};

/** A hash for every address, of all that a user sets up for an account. */
export function fingerprints(accounts: readonly MailAccount[]): Record<string, string> {
  const entries = accounts.map((account) => [addressOf(account), fingerprint(account)] as const);
  if (new Map(entries).size < entries.length) {
    throw new UserError('В хранилище повторяется почтовый адрес.');
  }
  return Object.fromEntries(entries);
}

/** Unless `keepsUnchanged`, an account that was never on the server is published although nothing changed in it. */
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
    // What was removed on one side stays removed there, and stays on the other.
    if (base.remote[address] !== undefined) continue;
    if (ours && (weChanged || !keepsUnchanged)) {
      remote.set(address, { ...ours, id: randomUUID() });
    }
    if (theirs && base.local[address] === undefined) pull.push([address, theirs]);
  }
  return { localBefore, pull, remoteAfter: [...remote.values()], differing };
}

/** After the user looked through the server copy, every difference that was shown counts as settled. */
export function reviewedBaseline(
  previous: Baseline | undefined,
  localAccounts: readonly MailAccount[],
  serverAccounts: readonly MailAccount[],
): Baseline {
  const now = fingerprints(localAccounts);
  const remote = fingerprints(serverAccounts);
  const local = { ...previous?.local };
  for (const address of Object.keys({ ...previous?.remote, ...remote })) {
    const known = now[address];
    if (known === undefined) delete local[address];
    else local[address] = known;
  }
  return { local, remote };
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

/** The incoming account as it is stored here: a sign-in that this computer holds goes on. */
export function preserveLocalOAuthGrant(incoming: MailAccount, local: MailAccount | undefined): MailAccount {
  const hasSameAddress = local !== undefined && addressOf(local) === addressOf(incoming);
  const isSameKind = hasSameAddress && local.provider === incoming.provider;
  // A sign-in through a browser doesn't travel: the password that opens the mailbox here would give way to nothing.
  const losesSignIn = isSameKind && Boolean(local?.password && incoming.oauth);
  // Disconnected for all devices, and since then opened with a password by another computer.
  if (local?.cloudConnection?.status === 'disconnected' && hasSameAddress && incoming.password)
    return incoming;
  if (local?.cloudConnection || (local && losesSignIn)) {
    return isSameKind ? withLookOf(local, incoming) : local;
  }
  if (!local?.oauth || !incoming.oauth || !isSameKind) return incoming;
  const { refreshToken, accessToken, accessTokenExpiresAt, ...configuration } = local.oauth;
  if (!sameJson(incoming.oauth, configuration)) return incoming;
  if (refreshToken) return { ...incoming, oauth: { ...incoming.oauth, refreshToken } };
  if (!accessToken || accessTokenExpiresAt === undefined) return incoming;
  return { ...incoming, oauth: { ...incoming.oauth, accessToken, accessTokenExpiresAt } };
}

/** The same address, opened and shown in the same way. */
export const isSetUpAlike = (one: MailAccount, other: MailAccount) => fingerprint(one) === fingerprint(other);

function fingerprint(account: MailAccount): string {
  const { id, cloudConnection, ...rest } = withoutAccountGrant(account);
  return hashJson({
    ...rest,
    email: addressOf(account),
    // The service changes everything else of a connection by itself; that is no change of the user's.
    ...(cloudConnection && { cloudConnection: { id: cloudConnection.id, ownerId: cloudConnection.ownerId } }),
  });
}

export function hashJson(value: unknown): string {
  return createHash('sha256').update(stableJson(value)).digest('hex');
}

function addressOf({ email }: Pick<MailAccount, 'email'>): string {
  return email.toLowerCase();
}
