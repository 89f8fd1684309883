import type { MailAccount, PersonalImapServers } from '../../shared/accounts/account.ts';
import type { MailboxShareResult, ShareableMailbox } from '../../shared/connected/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { isIdentifier } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { cloudError, signIn } from './cloud-mail-errors.ts';
import type { Discovery, MailDiscovery } from './discovery.ts';
import type { ManagedImap, SharingBatch } from './managed-imap.ts';
import { hasPlainLogin, savedManagedImapFingerprint } from './managed-imap-credentials.ts';
import { sameAddress } from './reported-mailbox.ts';
import { isPresetAppPassword, savedPersonalServers } from './sign-in-family.ts';

const MAX_BATCH_MAILBOXES = 15;
const PRIVATE_HOST = /\.(?:localhost|local|internal|lan|home\.arpa|onion)$/;

type SharingPlan = { expectedManagedProfile?: string; servers?: PersonalImapServers };
type Dependencies = Pick<ProfileStore, 'load'> & {
  client: CloudMailClient;
  discovery: MailDiscovery;
  managedImap: ManagedImap;
};

/** Hands saved mailboxes over to the sync service one after another, without asking for their passwords again. */
export function createSharing({ load, client, discovery, managedImap }: Dependencies) {
  const { checkBatchSession, connectManagedImap } = managedImap;
  let isRunning = false;

  async function prepare(syncOwner?: string): Promise<SharingBatch & { accounts: MailAccount[] }> {
    const snapshot = await client.requireSession();
    const isOwner = syncOwner === undefined || snapshot.userId === syncOwner;
    if (!isOwner) throw signIn();
    const server = await discovery.refresh();
    if (!server) throw signIn();
    const profile = await load();
    checkBatchSession(profile, { snapshot, server });
    if (!server.batchImapEnrollment) throw notSuited();
    return { snapshot, server, accounts: profile.accounts };
  }

  async function share(
    accountId: string,
    { accounts, ...batch }: SharingBatch & { accounts: MailAccount[] },
  ): Promise<'connected' | 'already-connected'> {
    const profile = await load();
    checkBatchSession(profile, batch);
    const before = accounts.find(({ id }) => id === accountId);
    const now = profile.accounts.find(({ id }) => id === accountId);
    const link = now?.cloudConnection;
    const isThere = link?.ownerId === batch.server.ownerId && link?.status === 'connected';
    if (before && now && sameAddress(before.email, now.email) && isThere) return 'already-connected';
    if (!sameJson(before, now)) throw cloudError('', 'MAIL_CLOUD_CONFLICT');
    const plan = savedSharingPlan(before, batch.server);
    if (!plan) throw notSuited();
    const { expectedManagedProfile, servers } = plan;
    await connectManagedImap(
      { previous: before, ...(servers && { servers }) },
      { ...batch, expectedManagedProfile },
    );
    return 'connected';
  }

  return {
    async listShareableMailboxes(): Promise<ShareableMailbox[]> {
      try {
        const { accounts, server } = await prepare();
        return accounts
          .filter((account) => savedSharingPlan(account, server))
          .map(({ id, email, displayName }) => ({ id, email, displayName }));
      } catch {
        return [];
      }
    },

    async shareMailboxes(input: { accountIds: string[]; syncOwner: string }): Promise<MailboxShareResult[]> {
      const { accountIds, syncOwner } = checkedChoice(input);
      if (isRunning)
        throw cloudError('Дождитесь завершения подключения выбранных ящиков.', 'MAIL_CLOUD_PENDING');
      isRunning = true;
      try {
        const preparing = prepare(syncOwner);
        const results: MailboxShareResult[] = [];
        for (const accountId of accountIds) {
          try {
            results.push({ accountId, status: await share(accountId, await preparing) });
          } catch (error) {
            results.push({ accountId, status: 'failed', error: sharingError(error) });
          }
        }
        return results;
      } finally {
        isRunning = false;
      }
    },
  };
}

/**
 * How a saved mailbox can be handed over unchanged: with the service's server profile for its domain, or with its own
 * servers.
 */
function savedSharingPlan(account: MailAccount | undefined, server: Discovery): SharingPlan | undefined {
  if (!account || account.oauth || account.cloudConnection) return undefined;
  const isSuited = (account.provider === 'custom' || isPresetAppPassword(account)) && hasPlainLogin(account);
  const address = account.email.toLowerCase();
  if (!isSuited || server.activeMailboxAddresses.has(address)) return undefined;
  const domain = address.split('@').at(-1) ?? '';
  const published = server.imapProfileFingerprints.get(domain);
  if (published && savedManagedImapFingerprint(account, address, domain) === published) {
    return { expectedManagedProfile: published };
  }
  const servers = savedPersonalServers(account);
  const isPublic = servers && ![servers.imapHost, servers.smtpHost].some((host) => PRIVATE_HOST.test(host));
  return server.capabilities.personalImap && isPublic ? { servers } : undefined;
}

function checkedChoice(input: unknown): { accountIds: string[]; syncOwner: string } {
  const { accountIds, syncOwner, ...others } = isRecord(input) ? input : {};
  const isValid =
    Object.keys(others).length === 0 &&
    isIdentifier(syncOwner) &&
    Array.isArray(accountIds) &&
    accountIds.length > 0 &&
    accountIds.length <= MAX_BATCH_MAILBOXES &&
    accountIds.every(isIdentifier) &&
    new Set(accountIds).size === accountIds.length;
  if (!isValid) throw cloudError('Выберите от 1 до 15 разных почтовых ящиков.', 'MAIL_CLOUD_VALIDATION');
  return { accountIds, syncOwner };
}

const notSuited = () =>
  cloudError('Ящик нельзя подключить с сохранёнными настройками.', 'MAIL_CLOUD_PROVIDER');

const SHARING_TEXTS: Readonly<Record<string, string>> = {
  MAIL_CLOUD_SESSION: 'Аккаунт Velmora Sync изменился. Откройте список ящиков заново.',
  MAIL_CLOUD_PROVIDER: 'Ящик нельзя подключить с сохранёнными настройками.',
  MAIL_CLOUD_CREDENTIALS: 'Почтовый сервер отклонил сохранённый пароль. Проверьте настройки ящика.',
  MAIL_CLOUD_CONFLICT: 'Настройки ящика изменились. Обновите список.',
  MAIL_CLOUD_PENDING: 'Проверка этого ящика уже выполняется. Дождитесь результата.',
  MAIL_CLOUD_VERIFICATION: 'Не удалось подтвердить доступ к почте. Повторите попытку.',
  MAIL_CLOUD_ENROLLMENT_PAUSED:
    'Подключение новых почтовых ящиков временно приостановлено. Попробуйте позже.',
};

const sharingError = (error: unknown) =>
  SHARING_TEXTS[errorCode(error) ?? ''] ??
  'Не удалось подключить ящик на всех устройствах. Повторите попытку.';
