import {
  type CloudConnection,
  liveConnection,
  type MailAccount,
  type PersonalImapServers,
} from '../../shared/accounts/account.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import { mailboxIdentity, matchesMailboxIdentity } from '../accounts/mailbox-identity.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { sameSession } from '../sync/session/session-keeper.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import { carryMailbox } from './carried-mailbox.ts';
import { cloudError } from './cloud-mail-errors.ts';
import { keepFormerSignIn, takeFormerSignIn } from './former-sign-ins.ts';
import { cloudAccount, type MailConnection, sameAddress } from './reported-mailbox.ts';
import { isPresetAppPassword, mailMethodProvider, matchesPersonalImap } from './sign-in-family.ts';

/** The kind of mailbox that a sign-in has confirmed or a report names. */
type MailboxKind = Pick<MailConnection, 'provider' | 'mailbox' | 'tenantId'> & {
  imapServers?: PersonalImapServers | undefined;
};

const MAX_ACCOUNTS = 100;

/** Whether a connection may replace this local account and delete its own sign-in. */
export function canAttach(
  previous: MailAccount | undefined,
  { provider, mailbox = 'personal', tenantId, imapServers }: MailboxKind,
): boolean {
  if (!previous) return true;
  if (provider === 'custom' && isPresetAppPassword(previous)) {
    return matchesPersonalImap(previous, imapServers);
  }
  if (previous.provider !== provider || liveConnection(previous)) return false;
  if (provider !== 'outlook' || !previous.oauth) return true;
  if (previous.oauth.mailbox !== mailbox) return false;
  if (mailbox !== 'work' || !tenantId) return true;
  return ['common', 'organizations', tenantId].includes(previous.oauth.tenant ?? '');
}

/**
 * Whether a report may update a stored connection. Older reports are refused, as is a changed sign-in method from
 * another provider.
 */
export function acceptMethodUpdate(previous: MailAccount, next: MailAccount): boolean {
  const [before, after] = [previous.cloudConnection, next.cloudConnection];
  if (!before || !after) return false;
  const [oldEpoch, newEpoch] = [before.methodEpoch ?? 0, after.methodEpoch ?? 0];
  if (after.revision < before.revision || newEpoch < oldEpoch) return false;
  if (newEpoch === oldEpoch) {
    const keepsEpoch = before.methodEpoch === undefined || after.methodEpoch !== undefined;
    return previous.provider === next.provider && keepsEpoch;
  }
  const family = familyOf(previous);
  return (
    after.revision > before.revision &&
    sameAddress(previous.email, next.email) &&
    family !== undefined &&
    family === familyOf(next)
  );
}

const familyOf = ({ provider, cloudConnection }: MailAccount) =>
  mailMethodProvider(provider, cloudConnection?.imapServers);

type Chosen = {
  /** The account that the user is connecting. Absent for reports that the service sends by itself. */
  preferred?: MailAccount | undefined;
  displayName?: string | undefined;
};

/** Merges a report into the profile. Returns the resulting account, or undefined if the report doesn't apply. */
export function applyConnection(
  profile: ProfileDocument,
  connection: MailConnection,
  ownerId: string,
  chosen: Chosen = {},
): MailAccount | undefined {
  const { accounts } = profile;
  const linked = accounts.find((account) => isLinked(account, ownerId, connection.id));
  if (linked && (linked.cloudConnection?.revision ?? 0) > connection.revision) return linked;

  const namesake = accounts.find(({ email }) => sameAddress(email, connection.email));
  const previous = linked ?? namesake;
  const isAddressTaken = namesake !== undefined && namesake !== previous;
  const isOtherChosen = chosen.preferred !== undefined && chosen.preferred.id !== previous?.id;
  if (isAddressTaken || isOtherChosen) return undefined;
  if (!linked) return attach(profile, connection, ownerId, namesake, chosen);

  const account = cloudAccount(connection, ownerId, linked, chosen.displayName);
  if (!acceptMethodUpdate(linked, account)) return undefined;
  // After a disconnection, the sign-in that was used here before is used again.
  const former = connection.status === 'disconnected' ? takeFormerSignIn(profile, account) : undefined;
  return store(profile, former ?? account, linked);
}

/** Stores a connection that no account has yet. It replaces the sign-in of the account with the same address. */
function attach(
  profile: ProfileDocument,
  connection: MailConnection,
  ownerId: string,
  namesake: MailAccount | undefined,
  { preferred, displayName }: Chosen,
): MailAccount | undefined {
  const { status } = connection;
  const isConnected = status === 'connected';
  // The servers of a broken connection don't count, so it never replaces an app password.
  const imapServers = isConnected ? connection.imapServers : undefined;
  if (status === 'disconnected' || !canAttach(namesake, { ...connection, imapServers })) return undefined;

  // The user hasn't asked to replace this sign-in, so the service must have a working one for the same mailbox.
  const replacesUnasked = !preferred && namesake !== undefined && hasLocalSignIn(namesake);
  if (replacesUnasked && !isConnected) return undefined;
  const account = cloudAccount(connection, ownerId, namesake, displayName);
  if (replacesUnasked) {
    if (!isSameManagedMailbox(namesake, account, connection)) return undefined;
    keepFormerSignIn(profile, namesake);
  }
  return store(profile, account, namesake);
}

/** Ends a connection that the service no longer has. The sign-in that is stored here is used again. */
export function endConnection(profile: ProfileDocument, ownerId: string, id: string): void {
  const linked = profile.accounts.find((account) => isLinked(account, ownerId, id));
  if (!linked?.cloudConnection) return;
  const connection = { ...linked.cloudConnection, status: 'disconnected' } as const;
  const ended = { ...linked, cloudConnection: connection };
  store(profile, takeFormerSignIn(profile, linked) ?? ended, linked);
}

/**
 * Whether the service has the same mailbox on the same servers. Only then may it replace a saved password without the
 * user's consent.
 */
function isSameManagedMailbox(
  previous: MailAccount,
  account: MailAccount,
  { provider, archiveMailboxId, imapServers }: MailConnection,
): boolean {
  if (provider !== 'custom' || (archiveMailboxId === undefined && !imapServers)) return true;
  if (imapServers && !matchesPersonalImap(previous, imapServers)) return false;
  return matchesMailboxIdentity(account, mailboxIdentity(previous));
}

/** Replaces the previous account or adds a new one. Returns undefined if there is no room for another. */
function store(
  profile: ProfileDocument,
  account: MailAccount,
  previous: MailAccount | undefined,
): MailAccount | undefined {
  const { accounts } = profile;
  if (previous) {
    if (sameJson(previous, account)) return account;
    accounts[accounts.indexOf(previous)] = account;
    // The mailbox is the same, but its sign-in has moved to the service, within it or back.
    if (previous.cloudConnection?.id !== account.cloudConnection?.id) {
      carryMailbox(profile, previous, account);
    }
    return account;
  }
  if (accounts.length >= MAX_ACCOUNTS) return undefined;
  // On a new computer, the download of all mail is paused until the user starts it.
  if (accounts.length === 0) profile.mailArchivePaused ??= true;
  accounts.push(account);
  return account;
}

/** Marks a mailbox for a new sign-in after the service has lost its access. */
export function requireReconnect(
  profile: ProfileDocument,
  snapshot: SyncSession,
  { ownerId, id, revision }: Pick<CloudConnection, 'ownerId' | 'id' | 'revision'>,
): void {
  if (!sameSession(profile.sync, snapshot)) return;
  const connection = profile.accounts.find((account) => isLinked(account, ownerId, id))?.cloudConnection;
  if (connection?.revision === revision && connection.status === 'connected') {
    connection.status = 'reconnect_required';
  }
}

/** Returns the account that a confirmed sign-in will replace. The user may have changed it meanwhile. */
export function checkPrevious(
  { accounts }: ProfileDocument,
  previous: MailAccount | undefined,
  email: string,
  kind: MailboxKind,
): MailAccount | undefined {
  const namesake = accounts.find((account) => sameAddress(account.email, email));
  if (previous) {
    const current = accounts.find(({ id }) => id === previous.id);
    const isAddressTaken = previous.cloudConnection
      ? namesake !== undefined && namesake !== current
      : namesake !== current;
    const isUnchanged =
      current !== undefined &&
      !isAddressTaken &&
      sameJson(withoutAccountGrant(current), withoutAccountGrant(previous)) &&
      current.cloudConnection?.id === previous.cloudConnection?.id &&
      (current.cloudConnection !== undefined || canAttach(current, kind));
    if (!isUnchanged)
      throw cloudError('Настройки ящика изменились. Откройте их заново.', 'MAIL_CLOUD_CONFLICT');
    return current;
  }
  if (!canAttach(namesake, kind)) {
    throw cloudError('Эта почта уже добавлена. Откройте настройки ящика.', 'MAIL_CLOUD_CONFLICT');
  }
  if (!namesake && accounts.length >= MAX_ACCOUNTS) {
    throw cloudError('Достигнут предел количества почтовых ящиков.', 'MAIL_CLOUD_CONFLICT');
  }
  return namesake;
}

function hasLocalSignIn({ password, oauth }: MailAccount): boolean {
  const isTokenLive = Boolean(oauth?.accessToken) && Number(oauth?.accessTokenExpiresAt) > Date.now();
  return Boolean(password || oauth?.refreshToken) || isTokenLive;
}

const isLinked = ({ cloudConnection }: MailAccount, ownerId: string, id: string) =>
  cloudConnection?.id === id && cloudConnection.ownerId === ownerId;
