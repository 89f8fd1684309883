import { open } from 'node:fs/promises';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import type { TransferChoice, TransferPreview } from '../../../shared/sync/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withLookOf, withoutAccountGrant } from '../../accounts/mail-account.ts';
import { saveFile } from '../../kit/files/save-file.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { withNext } from '../lineage.ts';
import { decryptSyncPayload, encryptSyncPayload } from '../sealing/sync-payload-envelope.ts';
import { checkSession } from '../session/session-keeper.ts';
import { alike, hashesOf, NOTHING } from '../settings/agreement.ts';
import { settingsOf, valuesOf } from '../settings/stored-settings.ts';
import { sectionOf } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';
import { agreedAccounts, emailOf, fingerprints, isSameSignIn } from './accounts-plan.ts';
import { captureSettings, copiedSettings } from './copied-settings.ts';
import { noteAgreement } from './copy-record.ts';
import { checkRemote, decryptRemoteVault, encryptedRemoteVault, pauseFirstArchive } from './server-copy.ts';
import { takeAccounts } from './taken-accounts.ts';
import {
  compareWithProfile,
  type PendingTransfer,
  type PulledCopy,
  reviewedSettings,
  staleTransfer,
} from './transfer-preview.ts';

const MAX_FILE_BYTES = 2_000_000;
const ACCOUNTS_FILE = [{ name: 'Зашифрованное хранилище Velmora', extensions: ['velmora'] }];

/** Transfers accounts and settings by hand, through the service or in a sealed file. The user reviews changes. */
export function createTransfer(context: AccountSyncContext) {
  const { load, mutate, request, usableSession, current, preview } = context;
  const { dialogs, settingsChanged, carryMailbox, chooseSignIn } = context;

  async function prepare(
    began: number,
    accounts: MailAccount[],
    remote?: PulledCopy,
  ): Promise<TransferPreview> {
    const profile = await load();
    if (preview.generation() !== began) throw staleTransfer();
    if (remote) requireSameCopy(profile, remote);
    const transfer = compareWithProfile(profile, accounts, remote);
    preview.keep(transfer);
    return transfer.shown;
  }

  async function requireUnchangedServer(transfer: PendingTransfer, remote: PulledCopy): Promise<void> {
    const session = await usableSession({ requireDataKey: true });
    checkSession(session, remote.session);
    const now = checkRemote(await request(session, '/v1/vault'));
    if (now.revision === remote.revision && sameJson(now.payload, remote.payload)) return;
    if (preview.current() === transfer) preview.clear();
    throw staleTransfer();
  }

  /** The incoming password may be outdated, so that of this computer stays until the mail server has accepted the other. */
  async function withWorkingSignIn(
    account: MailAccount,
    { accounts }: ProfileDocument,
  ): Promise<MailAccount> {
    const ours = accounts.find((one) => emailOf(one) === emailOf(account));
    if (!ours || isSameSignIn(ours, account)) return account;
    return withLookOf((await chooseSignIn(ours, account, true)) ?? ours, account);
  }

  return {
    async syncPush() {
      const session = await usableSession({ requireDataKey: true });
      if (session.managedDataKey) throw new UserError('Velmora Sync объединяет изменения автоматически.');
      if (session.remoteNeedsPull) {
        throw new UserError('Сначала получите аккаунты с сервера и проверьте изменения.');
      }
      const profile = await load();
      const { accounts } = profile;
      const settings = captureSettings(profile);
      const values = valuesOf(profile);
      const lineage = profile.syncedCopy?.lineage ?? [];
      const payload = await encryptedRemoteVault({ accounts, settings, lineage }, session.vaultKey ?? '');
      checkSession(await current(), session);
      const body = { baseRevision: session.revision ?? 0, payload };
      const { revision } = checkRemote(await request(session, '/v1/vault', { method: 'PUT', body }));
      await mutate((changed) => {
        checkSession(changed.sync, session);
        const newest = Math.max(changed.sync?.revision ?? 0, revision);
        const agreed = { accounts: alike(fingerprints(accounts)), settings: alike(hashesOf(values)) };
        noteAgreement(changed, { revision: newest, lineage: withNext(lineage, payload.tag) }, agreed);
      });
      return { revision };
    },

    async syncPull() {
      const began = preview.clear();
      const session = await usableSession({ requireDataKey: true });
      const remote = checkRemote(await request(session, '/v1/vault'));
      if (remote.payload === null) {
        throw new UserError(
          'На сервере пока нет копии. Сначала отправьте аккаунты и настройки с другого компьютера.',
        );
      }
      const copy = await decryptRemoteVault(remote.payload, session.vaultKey ?? '');
      return prepare(began, copy.accounts, { ...remote, ...copy, session });
    },

    async applyTransfer({ id, replaceEmails, applySettings = true }) {
      const transfer = preview.current();
      if (transfer?.shown.id !== id) throw staleTransfer();
      requireChoices(transfer.shown, { id, replaceEmails, applySettings });
      if (transfer.remote) await requireUnchangedServer(transfer, transfer.remote);
      const sections = applySettings ? transfer.settings.map(([address]) => sectionOf(address)) : [];
      const { accounts, shown } = transfer;
      const added = accounts.filter((_, index) => shown.accounts[index]?.status === 'new');
      const replaced = accounts.filter(({ email }) => replaceEmails.includes(email));
      const replacing = await Promise.all(replaced.map((one) => withWorkingSignIn(one, transfer.profile)));
      await mutate((profile) => {
        if (preview.current() !== transfer) throw staleTransfer();
        if (transfer.remote) requireSameCopy(profile, transfer.remote);
        const isSame =
          sameJson(fingerprints(profile.accounts), fingerprints(transfer.profile.accounts)) &&
          (sections.length === 0 || sameJson(settingsOf(profile), settingsOf(transfer.profile)));
        if (!isSame) throw staleTransfer();
        const countBefore = profile.accounts.length;
        takeAccounts(profile, [...added, ...replacing], carryMailbox);
        if (transfer.remote) {
          pauseFirstArchive(profile, countBefore);
          if (applySettings) {
            reviewedSettings(profile, transfer.remote).store(profile, transfer.settings);
          }
          settlePull(profile, transfer.remote, applySettings ? [] : transfer.settings);
        }
      });
      if (preview.current() === transfer) preview.clear();
      if (sections.length > 0) settingsChanged(sections);
      return {
        added: added.length,
        replaced: replaced.length,
        kept: accounts.length - added.length - replaced.length,
      };
    },

    async discardTransfer(id) {
      if (preview.current()?.shown.id === id) preview.clear();
    },

    async exportVault({ passphrase }) {
      const { accounts } = await load();
      const own = accounts.filter((account) => !account.cloudConnection).map(withoutAccountGrant);
      const envelope = await encryptSyncPayload({ accounts: own }, passphrase);
      const path = await dialogs.save({
        title: 'Сохранить зашифрованные аккаунты',
        defaultName: 'Velmora-accounts.velmora',
        filters: ACCOUNTS_FILE,
      });
      if (!path) return false;
      await saveFile(path, Buffer.from(JSON.stringify(envelope)));
      return true;
    },

    async importVault({ passphrase }) {
      const began = preview.clear();
      const [path] = await dialogs.open({
        title: 'Импортировать зашифрованные аккаунты',
        filters: ACCOUNTS_FILE,
      });
      if (!path) return null;
      const { accounts, unread } = await decryptSyncPayload(await readVaultFile(path), passphrase);
      // Without this error, a mailbox of another program version would seem to have been imported.
      if (unread) throw new UserError('Некорректный файл хранилища.');
      return prepare(began, accounts);
    },
  } satisfies Partial<OperationTable>;
}

function requireSameCopy({ sync }: ProfileDocument, { session }: PulledCopy): void {
  checkSession(sync, session);
  if ((sync?.revision ?? 0) !== (session.revision ?? 0)) throw staleTransfer();
}

function requireChoices(
  { accounts }: TransferPreview,
  { replaceEmails, applySettings }: TransferChoice,
): void {
  const changed = new Set(accounts.filter(({ status }) => status === 'changed').map(({ email }) => email));
  const isValid =
    typeof applySettings === 'boolean' &&
    Array.isArray(replaceEmails) &&
    replaceEmails.length <= accounts.length &&
    replaceEmails.every((email) => changed.has(email));
  if (!isValid) throw new UserError('Некорректный выбор аккаунтов для замены.');
}

/** Stores the agreement after a review. It doesn't cover sign-ins: the mail server decides about them in the next run. */
function settlePull(profile: ProfileDocument, remote: PulledCopy, declined: readonly Change[]): void {
  const { accounts, syncedCopy } = profile;
  const theirs = new Map(remote.accounts.map((account) => [emailOf(account), account]));
  const open = accounts.filter((ours) => !isSameSignIn(ours, theirs.get(emailOf(ours)))).map(emailOf);
  noteAgreement(profile, remote, {
    accounts: agreedAccounts(syncedCopy?.agreed?.accounts ?? NOTHING, accounts, remote.accounts, open),
    settings: copiedSettings(profile, remote, syncedCopy?.agreed?.settings).newAgreement(declined),
  });
}

async function readVaultFile(path: string): Promise<unknown> {
  const file = await open(path, 'r').catch((cause: unknown) => {
    throw new UserError('Не удалось открыть файл. Выберите его заново.', { cause });
  });
  try {
    const info = await file.stat();
    if (!info.isFile() || info.size > MAX_FILE_BYTES) {
      throw new UserError('Слишком большой или неподходящий файл хранилища.');
    }
    const content = await file.readFile();
    if (content.length !== info.size) throw new UserError('Файл изменился. Выберите его заново.');
    return JSON.parse(content.toString());
  } catch (cause) {
    if (cause instanceof SyntaxError) throw new UserError('Некорректный файл хранилища.', { cause });
    throw cause;
  } finally {
    await file.close();
  }
}
