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
  previous?: MailAccount | undefined;
};
/** The session and service data shared by mailboxes that are handed over together. */
export type SharingBatch = { snapshot: SyncSession; server: Discovery };
type BatchMember = SharingBatch & { expectedManagedProfile?: string | undefined };

type Dependencies = ProfileStore & { client: CloudMailClient; discovery: MailDiscovery };

/** Hands a mailbox with a password over to the sync service, so that all the user's devices can use it. */
export function createManagedImap({ load, mutate, client, discovery }: Dependencies) {
  const { request, requireSession, checkSession } = client;
  const running = new Set<string>();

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
    const snapshot = batch?.snapshot ?? (await requireSession());
    const server = batch?.server ?? (await discovery.refresh());
    const { previous, displayName } = input;
    const domain = domainOf(email);
    const { isPersonal, own } = serversOf(input, server, domain);
    const ownerId = server?.ownerId;
    if (!server || !isIdentifier(ownerId) || (isPersonal && !server.capabilities.personalImap)) {
      throw cloudError(
        'Подключение на всех устройствах недоступно для этого почтового домена.',
        'MAIL_CLOUD_PROVIDER',
      );
    }
    const profile = await load();
    checkSession(profile, snapshot, ownerId);
    if (batch) checkBatchSession(profile, batch);
    if (previous?.cloudConnection && previous.cloudConnection.ownerId !== ownerId) throw signIn();

    const settings = isPersonal ? personalSettings(profile, previous, email, own) : undefined;
    const kind = { provider: 'custom', ...(settings && { imapServers: settings }) } as const;
    const matched = checkPrevious(profile, previous, email, kind);
    const known = knownConnection(server, matched);
    const logins = chooseLogins({
      typed: input.login,
      email,
      settings,
      matched,
      isBatch: batch !== undefined,
    });
    const expectedManagedProfile =
      !settings && !input.password && previous?.password
        ? requiredProfile(server, domain, email, matched, batch?.expectedManagedProfile)
        : batch?.expectedManagedProfile;
    const reply = await request(snapshot, '/imap', {
      method: 'POST',
      kind: 'gateway',
      body: {
        email,
        password: usablePassword(
          input.password || (logins.canReusePassword ? previous?.password : ''),
          settings,
        ),
        ...((displayName ?? matched) && { displayName: displayName ?? matched?.displayName }),
        ...(settings && { servers: settings }),
        ...(batch && { batchEnrollment: true }),
        ...(expectedManagedProfile && { expectedManagedProfile }),
        ...epochOf(known ?? {}),
        ...(Object.keys(logins.toSend).length > 0 && { login: logins.toSend }),
      },
    });
    const connection = expectedConnection(reply, { email, matched, known, settings, expectedManagedProfile });

    return mutate((changed) => {
      checkSession(changed, snapshot, ownerId);
      if (batch) {
        checkBatchSession(changed, batch);
        const linked = changed.accounts.find(
          ({ cloudConnection: link }) =>
            link?.id === connection.id && link.ownerId === ownerId && link.status === 'connected',
        );
        // The poll for connected mailboxes may have added the account already.
        if (linked) return publicAccount(linked);
        checkPrevious(changed, matched, email, kind);
      }
      const account = applyConnection(changed, connection, ownerId, { preferred: matched, displayName });
      if (!account) throw invalidResponse();
      return publicAccount(account);
    });
  }

  return {
    checkBatchSession,
    async connectManagedImap(input: ManagedImapInput, batch?: BatchMember): Promise<PublicMailAccount> {
      const { previous, email = '' } = input;
      const address = previous?.email ?? email;
      if (!ADDRESS.test(address))
        throw cloudError('Укажите корректный почтовый адрес.', 'MAIL_CLOUD_VALIDATION');
      if (previous && previous.provider !== 'custom' && !isPresetAppPassword(previous)) {
        throw cloudError('Этот ящик использует другой способ подключения к почте.', 'MAIL_CLOUD_PROVIDER');
      }
      const key = address.toLowerCase();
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

/** The mailbox's own servers, or those that the service has for its domain. */
function serversOf({ previous, servers }: ManagedImapInput, server: Discovery | undefined, domain: string) {
  const own = servers ? personalImapServers(servers) : previous?.cloudConnection?.imapServers;
  const isPersonal =
    (previous !== undefined && isPresetAppPassword(previous)) ||
    own !== undefined ||
    !server?.capabilities.imapDomains?.includes(domain);
  return { isPersonal, own };
}

function personalSettings(
  { accounts }: ProfileDocument,
  previous: MailAccount | undefined,
  email: string,
  own: PersonalImapServers | undefined,
): PersonalImapServers {
  const saved = previous ?? accounts.find((account) => sameAddress(account.email, email));
  const settings = personalImapServers(own ?? (saved && savedPersonalServers(saved)));
  const mustStay = previous !== undefined && isPresetAppPassword(previous);
  if (mustStay && !sameJson(savedPersonalServers(previous), settings)) {
    throw cloudError('Для переноса используйте сохранённые серверы IMAP и SMTP.', 'MAIL_CLOUD_CREDENTIALS');
  }
  return settings;
}

type Expected = {
  email: string;
  matched: MailAccount | undefined;
  known: CloudConnection | undefined;
  settings: PersonalImapServers | undefined;
  expectedManagedProfile: string | undefined;
};

function expectedConnection(reply: unknown, expected: Expected): MailConnection {
  const connection = isRecord(reply) ? (reply.connection as MailConnection | undefined) : undefined;
  const { email, matched, known, settings, expectedManagedProfile } = expected;
  const isExpected =
    isRecord(connection) &&
    connection.provider === 'custom' &&
    connection.status === 'connected' &&
    typeof connection.email === 'string' &&
    sameAddress(connection.email, email) &&
    (!known || connection.id === known.id) &&
    (!expectedManagedProfile ||
      (connection.imapServers === undefined &&
        matched !== undefined &&
        connection.archiveMailboxId === mailboxIdentity(matched))) &&
    (!settings || sameJson(connection.imapServers, settings));
  if (!connection || !isExpected) throw invalidResponse();
  return connection;
}
