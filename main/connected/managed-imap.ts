/*
 * Hands a mailbox with a password over to the sync service and saves the resulting connection in
 * the profile. `connectManagedImap` checks the address and the kind of account and lets one
 * handover run per address; `handOver` then settles servers, logins and password, sends a single
 * request, compares the reply with what was asked, and writes the account inside `mutate`. The
 * session is checked before the request and again in `mutate`, because the profile can change
 * while the service answers. Mailboxes handed over together share one session and one discovery
 * through the batch argument.
 */
import type {
  CloudConnection,
  MailAccount,
  PersonalImapServers,
  PublicMailAccount,
} from '../../shared/accounts/account.ts';
import type { ConnectManagedImapInput } from '../../shared/connected/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier } from '../../shared/text.ts';
import { publicAccount } from '../accounts/mail-account.ts';
import { personalImapServers } from '../accounts/mail-servers.ts';
import { mailboxIdentity } from '../accounts/mailbox-identity.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { cloudError, invalidResponse, signIn } from './cloud-mail-errors.ts';
import { applyConnection, checkPrevious } from './connected-accounts.ts';
import { type Discovery, knownConnection, type MailDiscovery } from './discovery.ts';
import { epochOf } from './mailbox-operations.ts';
import { chooseLogins, requiredProfile, usablePassword } from './managed-imap-credentials.ts';
import { type MailConnection, sameAddress } from './reported-mailbox.ts';
import { isPresetAppPassword, savedPersonalServers } from './sign-in-family.ts';

const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/;

type ManagedImapInput = Omit<ConnectManagedImapInput, 'accountId'> & {
  /** The account that the user has chosen. Without one, the mailbox with this address is connected. */
  previous?: MailAccount | undefined;
};
/** The session and service data shared by mailboxes that are handed over together. */
export type SharingBatch = { snapshot: SyncSession; server: Discovery };
type BatchMember = SharingBatch & {
  /** Set if the mailbox's saved servers are those that the service has for its domain: their fingerprint. */
  expectedManagedProfile?: string | undefined;
};

type Dependencies = ProfileStore & { client: CloudMailClient; discovery: MailDiscovery };

/** Hands a mailbox with a password over to the sync service, so that all the user's devices can use it. */
export function createManagedImap({ load, mutate, client, discovery }: Dependencies) {
  const { request, requireSession, checkSession } = client;
  // Addresses in lower case whose handover is in progress, shared by all calls to this instance.
  const running = new Set<string>();

  // The batch's data was fetched before this mailbox's turn, so the profile must still sync as the
  // same user. A profile with no recorded owner passes; one that is recorded for another user
  // doesn't.
  function checkBatchSession(profile: ProfileDocument, { snapshot, server }: SharingBatch): void {
    checkSession(profile, snapshot, server.ownerId);
    const isOwn = isIdentifier(server.ownerId) && profile.sync?.userId === server.ownerId;
    const isOwnProfile = !profile.syncProfileOwner || profile.syncProfileOwner === server.ownerId;
    if (!isOwn || !isOwnProfile) throw signIn();
  }

  async function handOver(
    input: ManagedImapInput,
    email: string,
    batch?: BatchMember,
  ): Promise<PublicMailAccount> {
    // A member of a batch reuses the batch's session and discovery and so makes no refresh of its
    // own.
    const snapshot = batch?.snapshot ?? (await requireSession());
    const server = batch?.server ?? (await discovery.refresh());
    const { previous, displayName } = input;
    const domain = domainOf(email);
    const given = givenServers(input);
    // Without servers, the service uses its own settings for the domain.
    const sendsServers =
      given !== undefined || isAppPassword(previous) || !server?.capabilities.imapDomains?.includes(domain);
    const ownerId = server?.ownerId;
    if (!server || !isIdentifier(ownerId) || (sendsServers && !server.capabilities.personalImap)) {
      throw cloudError(
        'Подключение на всех устройствах недоступно для этого почтового домена.',
        'MAIL_CLOUD_PROVIDER',
      );
    }
    const profile = await load();
    checkSession(profile, snapshot, ownerId);
    if (batch) checkBatchSession(profile, batch);
    // A mailbox that is connected under another user isn't taken over.
    if (previous?.cloudConnection && previous.cloudConnection.ownerId !== ownerId) throw signIn();

    const ownServers = sendsServers ? serversToSend(profile, previous, email, given) : undefined;
    const kind = { provider: 'custom', imapServers: ownServers } as const;
    // The account that will be replaced, which can differ from `previous`. The steps below work
    // with this one, and `mutate` prefers it when saving.
    const replaced = checkPrevious(profile, previous, email, kind);
    const isBatch = batch !== undefined;
    const logins = chooseLogins({ typed: input.login, email, ownServers, replaced, isBatch });
    // The published fingerprint has to match only if a saved password would go to servers chosen
    // by the service. With a typed password or with servers of the user's own, the value from the
    // batch is used as it is, and may be undefined.
    const expectedManagedProfile =
      !ownServers && !input.password && previous?.password
        ? requiredProfile(server, domain, email, replaced, batch?.expectedManagedProfile)
        : batch?.expectedManagedProfile;
    const renewed = knownConnection(server, replaced);
    // Both the request body and the check of the reply are built from this one record, so they
    // can't disagree about what was asked.
    const mailbox = { email, replaced, renewed, ownServers, expectedManagedProfile };
    const body = requestBody(input, mailbox, logins, isBatch);
    const reply = await request(snapshot, '/imap', { method: 'POST', kind: 'gateway', body });
    const connection = expectedConnection(reply, mailbox);

    // `changed` is the profile at the time of writing, not the one loaded above, so the checks are
    // made again on it. If one throws, the account isn't applied, although the service has already
    // answered.
    return mutate((changed) => {
      checkSession(changed, snapshot, ownerId);
      if (batch) {
        checkBatchSession(changed, batch);
        // Matched by connection id, owner and status. If such an account exists, it is returned as
        // it stands and the connection isn't applied a second time.
        const linked = changed.accounts.find(
          ({ cloudConnection: link }) =>
            link?.id === connection.id && link.ownerId === ownerId && link.status === 'connected',
        );
        // The poll for connected mailboxes may have added the account already.
        if (linked) return publicAccount(linked);
        checkPrevious(changed, replaced, email, kind);
      }
      const account = applyConnection(changed, connection, ownerId, { preferred: replaced, displayName });
      if (!account) throw invalidResponse();
      return publicAccount(account);
    });
  }

  return {
    checkBatchSession,
    async connectManagedImap(input: ManagedImapInput, batch?: BatchMember): Promise<PublicMailAccount> {
      const { previous, email = '' } = input;
      // The address of a chosen account takes precedence over an entered one.
      const address = previous?.email ?? email;
      if (!ADDRESS.test(address))
        throw cloudError('Укажите корректный почтовый адрес.', 'MAIL_CLOUD_VALIDATION');
      // Apart from custom accounts, only those with a preset app password can be handed over.
      if (previous && previous.provider !== 'custom' && !isPresetAppPassword(previous)) {
        throw cloudError('Этот ящик использует другой способ подключения к почте.', 'MAIL_CLOUD_PROVIDER');
      }
      const key = address.toLowerCase();
      // There is no `await` between this test and the `add` below, so two calls for the same
      // address can't both get through. The `finally` block frees the address after a failure as
      // well, otherwise it would stay blocked until a restart.
      if (running.has(key))
        throw cloudError('Дождитесь проверки этого почтового ящика.', 'MAIL_CLOUD_PENDING');
      running.add(key);
      try {
        return await handOver(input, address, batch);
      } finally {
        running.delete(key);
      }
    },
  };
}

export type ManagedImap = ReturnType<typeof createManagedImap>;

const domainOf = (email: string) => email.toLowerCase().split('@').at(-1) ?? '';

/** The servers that the user has entered, or those of the present connection. */
const givenServers = ({ servers, previous }: ManagedImapInput) =>
  servers ? personalImapServers(servers) : previous?.cloudConnection?.imapServers;

/** The given servers or the saved ones. An app password is sent only for the servers that it was saved for. */
function serversToSend(
  { accounts }: ProfileDocument,
  previous: MailAccount | undefined,
  email: string,
  given: PersonalImapServers | undefined,
): PersonalImapServers {
  // Without a chosen account, the servers may come from a saved account with the same address.
  const account = previous ?? accounts.find((other) => sameAddress(other.email, email));
  const saved = account && savedPersonalServers(account);
  const servers = personalImapServers(given ?? saved);
  // Entered servers are accepted for an app password only if they equal the saved ones.
  if (isAppPassword(previous) && !sameJson(saved, servers)) {
    throw cloudError('Для переноса используйте сохранённые серверы IMAP и SMTP.', 'MAIL_CLOUD_CREDENTIALS');
  }
  return servers;
}

const isAppPassword = (account: MailAccount | undefined) =>
  account !== undefined && isPresetAppPassword(account);

/** What the service is asked to connect. Its reply must be about the same. */
type HandedOver = {
  email: string;
  /** The account that the connection will replace. */
  replaced: MailAccount | undefined;
  /** Its present connection, if the service still has that. */
  renewed: CloudConnection | undefined;
  ownServers: PersonalImapServers | undefined;
  expectedManagedProfile: string | undefined;
};

function requestBody(
  { previous, password, displayName }: ManagedImapInput,
  { email, replaced, renewed, ownServers, expectedManagedProfile }: HandedOver,
  logins: ReturnType<typeof chooseLogins>,
  isBatch: boolean,
) {
  // Taken from the account that the user chose, not from one that was merely found by its address.
  const savedPassword = logins.canReusePassword ? previous?.password : undefined;
  // An empty entered name doesn't bring back the old one; the member is then left out of the
  // request.
  const name = displayName ?? replaced?.displayName;
  // Optional members are left out, not sent empty. An empty typed password counts as none and
  // gives way to the saved one; if neither is there, `usablePassword` throws before anything is
  // sent.
  return {
    email,
    password: usablePassword(password || savedPassword, ownServers),
    ...(name && { displayName: name }),
    ...(ownServers && { servers: ownServers }),
    ...(isBatch && { batchEnrollment: true }),
    ...(expectedManagedProfile && { expectedManagedProfile }),
    ...epochOf(renewed ?? {}),
    ...(Object.keys(logins.toSend).length > 0 && { login: logins.toSend }),
  };
}

/** Refuses a reply about another mailbox, or one with other servers. */
function expectedConnection(
  reply: unknown,
  { email, replaced, renewed, ownServers, expectedManagedProfile }: HandedOver,
): MailConnection {
  const connection = isRecord(reply) ? (reply.connection as MailConnection | undefined) : undefined;
  // A renewed connection must keep its id. If a server profile was expected, the reply must name
  // no servers and must carry the identity of the replaced account; if own servers were sent, it
  // must repeat exactly those. Addresses may differ in letter case.
  const isExpected =
    isRecord(connection) &&
    connection.provider === 'custom' &&
    connection.status === 'connected' &&
    typeof connection.email === 'string' &&
    sameAddress(connection.email, email) &&
    (!renewed || connection.id === renewed.id) &&
    (!expectedManagedProfile ||
      (connection.imapServers === undefined &&
        replaced !== undefined &&
        connection.archiveMailboxId === mailboxIdentity(replaced))) &&
    (!ownServers || sameJson(connection.imapServers, ownServers));
  if (!connection || !isExpected) throw invalidResponse();
  return connection;
}
