import { hash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { MailAccount, PersonalImapServers, PublicMailAccount } from '../../shared/accounts/account.ts';
import { PRESETS } from '../../shared/accounts/presets.ts';
import type { ConnectManagedImapInput } from '../../shared/connected/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier } from '../../shared/text.ts';
import { publicAccount } from '../accounts/mail-account.ts';
import { mailServerHostname, personalImapServers } from '../accounts/mail-servers.ts';
import { mailboxIdentity } from '../archive/store/mailbox-identity.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { SyncSession } from '../sync/sync-session.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { cloudError, invalidResponse, signIn } from './cloud-mail-errors.ts';
import { applyConnection, checkPrevious } from './connected-accounts.ts';
import type { Discovery, MailDiscovery } from './discovery.ts';
import { type MailConnection, sameAddress } from './mail-connection.ts';
import { epochOf } from './mailbox-operations.ts';
import { isPresetAppPassword, savedPersonalServers } from './sign-in-family.ts';

const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/;
const CONTROL = /[\u0000-\u001f\u007f]/;
const GROUPED_PASSWORD = /^[A-Za-z0-9]{4}(?: [A-Za-z0-9]{4}){3}$/;
const MAX_PASSWORD_BYTES = 4_096;
export const MAX_LOGIN_BYTES = 320;

type ManagedImapInput = Omit<ConnectManagedImapInput, 'accountId'> & {
  previous?: MailAccount | undefined;
};
/** What holds for all mailboxes that are handed over together. */
export type SharingBatch = { snapshot: SyncSession; server: Discovery };
type BatchMember = SharingBatch & { expectedManagedProfile?: string | undefined };
type Logins = { imapUsername?: string; smtpUsername?: string };

type Dependencies = ProfileStore & { client: CloudMailClient; discovery: MailDiscovery };

/** Hands a mailbox with a password over to the sync service, so that every device of the user reaches it. */
export function createManagedImap({ load, mutate, client, discovery }: Dependencies) {
  const { request, requireSession, checkSession } = client;
  const running = new Set<string>();

  function checkBatchSession(profile: ProfileDocument, { snapshot, server }: SharingBatch): void {
    checkSession(profile, snapshot, server.ownerId);
    const { userId, credentialVersion, legacyCopy } = profile.sync ?? {};
    const isOwn = isIdentifier(server.ownerId) && userId === server.ownerId;
    const isOwnProfile = !profile.syncProfileOwner || profile.syncProfileOwner === server.ownerId;
    if (!isOwn || !isOwnProfile || credentialVersion !== 2 || legacyCopy) throw signIn();
  }

  async function handOver(
    input: ManagedImapInput,
    email: string,
    batch?: BatchMember,
  ): Promise<PublicMailAccount> {
    const snapshot = batch?.snapshot ?? (await requireSession());
    const server = batch?.server ?? (await discovery.refresh());
    const { previous, displayName } = input;
    const own = input.servers ? personalImapServers(input.servers) : previous?.cloudConnection?.imapServers;
    const domain = domainOf(email);
    const isPersonal =
      (previous !== undefined && isPresetAppPassword(previous)) ||
      own !== undefined ||
      !server?.capabilities.imapDomains?.includes(domain);
    const ownerId = server?.ownerId;
    if (!server || !isIdentifier(ownerId) || (isPersonal && !server.capabilities.personalImap)) {
      throw cloudError('Подключение на всех устройствах недоступно для этого почтового домена.', 'PROVIDER');
    }
    const profile = await load();
    checkSession(profile, snapshot, ownerId);
    if (batch) checkBatchSession(profile, batch);
    if (previous?.cloudConnection && previous.cloudConnection.ownerId !== ownerId) throw signIn();

    const namesake = profile.accounts.find((account) => sameAddress(account.email, email));
    const saved = previous ?? namesake;
    const settings = isPersonal
      ? personalImapServers(own ?? (saved && savedPersonalServers(saved)))
      : undefined;
    if (
      previous &&
      isPresetAppPassword(previous) &&
      !isDeepStrictEqual(savedPersonalServers(previous), settings)
    ) {
      throw cloudError('Для переноса используйте сохранённые серверы IMAP и SMTP.', 'CREDENTIALS');
    }
    const kind = { provider: 'custom', ...(settings && { imapServers: settings }) } as const;
    const matched = checkPrevious(profile, previous, email, kind);
    const logins = chooseLogins({ input, email, settings, matched, isBatch: batch !== undefined });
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
        ...epochOf(matched?.cloudConnection ?? {}),
        ...(Object.keys(logins.toSend).length > 0 && { login: logins.toSend }),
      },
    });
    const connection = expectedConnection(reply, { email, matched, settings, expectedManagedProfile });

    return mutate((changed) => {
      checkSession(changed, snapshot, ownerId);
      if (batch) {
        checkBatchSession(changed, batch);
        const linked = changed.accounts.find(
          ({ cloudConnection: link }) =>
            link?.id === connection.id && link.ownerId === ownerId && link.status === 'connected',
        );
        // The poll for connected mailboxes may have been faster.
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
      if (!ADDRESS.test(address)) throw cloudError('Укажите корректный почтовый адрес.', 'VALIDATION');
      if (previous && previous.provider !== 'custom' && !isPresetAppPassword(previous)) {
        throw cloudError('Этот ящик использует другой способ подключения к почте.', 'PROVIDER');
      }
      const key = address.toLowerCase();
      if (running.has(key)) throw cloudError('Дождитесь проверки этого почтового ящика.', 'PENDING');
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

/** Names the servers and the login of a saved account in the way in which the service names its own profiles. */
export function savedManagedImapFingerprint(
  account: MailAccount,
  address: string,
  domain: string,
): string | undefined {
  const { provider, username, imap, smtp } = account;
  const imapHost = mailServerHostname(imap?.host);
  const smtpHost = mailServerHostname(smtp?.host);
  const isUsual = provider === 'custom' && username === address && imap?.secure && smtp;
  if (!isUsual || !imapHost || !smtpHost) return undefined;
  const parts =
    imap.port === 993 && smtp.port === 587 && !smtp.secure
      ? [1, domain, imapHost, smtpHost]
      : [3, domain, imapHost, imap.port, smtpHost, smtp.port, smtp.secure ? 'tls' : 'starttls'];
  return hash('sha256', JSON.stringify(parts));
}

export function personalLogin(input: unknown): Logins {
  if (input === undefined) return {};
  const invalid = () => cloudError('Проверьте имена пользователей для IMAP и SMTP.', 'VALIDATION');
  if (!isRecord(input)) throw invalid();
  const logins: Logins = {};
  for (const [name, value] of Object.entries(input)) {
    const isLogin =
      typeof value === 'string' && Buffer.byteLength(value) <= MAX_LOGIN_BYTES && !CONTROL.test(value);
    if ((name !== 'imapUsername' && name !== 'smtpUsername') || !isLogin) throw invalid();
    if (value.trim()) logins[name] = value.trim();
  }
  return logins;
}

type LoginChoice = {
  input: ManagedImapInput;
  email: string;
  settings: PersonalImapServers | undefined;
  matched: MailAccount | undefined;
  isBatch: boolean;
};

/** Which user names go to the service, and whether the saved password belongs to them. */
function chooseLogins({ input, email, settings, matched, isBatch }: LoginChoice) {
  const address = email.toLowerCase();
  const isSameServer = matched && settings && isDeepStrictEqual(savedPersonalServers(matched), settings);
  const saved = isSameServer ? matched.username : undefined;
  const isDefault = isBatch ? saved === address : saved?.toLowerCase() === address;
  const toSend: Logins = {
    ...(saved && !isDefault && { imapUsername: saved, smtpUsername: saved }),
    ...personalLogin(input.login),
  };
  if (!settings && Object.keys(toSend).length > 0) {
    throw cloudError('Отдельные имена пользователей доступны для личного IMAP.', 'VALIDATION');
  }
  const effective = [toSend.imapUsername ?? address, toSend.smtpUsername ?? address];
  const canReusePassword =
    !settings ||
    (saved !== undefined && effective.every((login) => login === saved || (isDefault && login === address)));
  return { toSend, canReusePassword };
}

/** A saved password may only go to the servers that it was saved for. */
function requiredProfile(
  { imapProfileFingerprints }: Discovery,
  domain: string,
  email: string,
  matched: MailAccount | undefined,
  fallback: string | undefined,
): string | undefined {
  const published = imapProfileFingerprints.get(domain);
  if (published === undefined) return fallback;
  if (!matched || savedManagedImapFingerprint(matched, email.toLowerCase(), domain) !== published) {
    throw cloudError(
      'Сохранённые настройки не совпадают с профилем почтового сервера Velmora Sync.',
      'CONFLICT',
    );
  }
  return published;
}

function usablePassword(given: string | undefined, settings: PersonalImapServers | undefined): string {
  const { imap, smtp } = PRESETS.gmail;
  const isGmail = settings?.imapHost === imap.host && settings.smtpHost === smtp.host;
  const password = isGmail && GROUPED_PASSWORD.test(given ?? '') ? given?.replaceAll(' ', '') : given;
  const isUsable = password && Buffer.byteLength(password) <= MAX_PASSWORD_BYTES && !CONTROL.test(password);
  if (!isUsable) throw cloudError('Введите пароль для почтовой программы.', 'CREDENTIALS');
  return password;
}

type Expected = {
  email: string;
  matched: MailAccount | undefined;
  settings: PersonalImapServers | undefined;
  expectedManagedProfile: string | undefined;
};

function expectedConnection(reply: unknown, expected: Expected): MailConnection {
  const connection = isRecord(reply) ? (reply.connection as MailConnection | undefined) : undefined;
  const { email, matched, settings, expectedManagedProfile } = expected;
  const isExpected =
    isRecord(connection) &&
    connection.provider === 'custom' &&
    connection.status === 'connected' &&
    typeof connection.email === 'string' &&
    sameAddress(connection.email, email) &&
    (!matched?.cloudConnection || connection.id === matched.cloudConnection.id) &&
    (!expectedManagedProfile ||
      (connection.imapServers === undefined &&
        matched !== undefined &&
        connection.archiveMailboxId === mailboxIdentity(matched))) &&
    (!settings || isDeepStrictEqual(connection.imapServers, settings));
  if (!connection || !isExpected) throw invalidResponse();
  return connection;
}
