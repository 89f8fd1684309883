import { Image as ImageIcon, LoaderCircle, Plus, Settings, Signature, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { CLOUD_STATUS_LABELS } from '../accounts/connection-status.ts';
import { applyMailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { RailChip } from '../accounts/rail/account-entry.tsx';
import { useShareableMailboxes } from '../accounts/shareable-mailboxes.ts';
import { ArchiveSection, archiveProgress } from '../archive/archive-section.tsx';
import { useArchiveStatus } from '../archive/archive-status.ts';
import { OfflineReadingSection } from '../archive/offline-reading-section.tsx';
import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { confirmStep } from '../kit/confirm.tsx';
import { EntryRow } from '../kit/entry-row.tsx';
import { IconButton } from '../kit/icon-button.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import { SectionIntro, Setting } from '../kit/setting.tsx';
import { UpdateSettingsSection } from '../update/update-settings-section.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import type { SettingsSectionProps } from './settings-sections.ts';
import './account-list.css';

/** The mailboxes of this computer, and what can be done with each. */
export function AccountList({ busy, run }: SettingsSectionProps) {
  const { workspace, state } = useWorkspace();
  const { accounts, drafts, mailboxAppearance, mailMutations, sync } = state.snapshot;
  const [removing, setRemoving] = useState<string>();
  const disabled = state.demo || busy;
  const showsArchive = !state.demo && offers('getMailArchiveStatus');
  const shareable = useShareableMailboxes();
  const archive = useArchiveStatus(showsArchive && state.dialogs.at(-1)?.key === 'settings');

  async function remove({ id, email }: PublicMailAccount) {
    const own = drafts.filter(({ accountId }) => accountId === id).length;
    const question =
      `Удалить ${email} из приложения? Письма на почтовом сервере сохранятся.` +
      (own > 0 ? ` Локальные черновики этого аккаунта (${own}) будут удалены.` : '') +
      (mailMutations.waitingAccounts?.includes(id)
        ? ' Изменения писем и папок, которые ещё не дошли до сервера, пропадут.'
        : '');
    if (!(await confirmStep(question, { confirm: 'Удалить', destructive: true }))) return;
    setRemoving(id);
    await run(async () => {
      await requireDesktopBridge().removeAccount(id);
      workspace.showToast('Аккаунт удалён с этого устройства');
      await workspace.refreshStateSnapshot();
    });
    setRemoving(undefined);
  }

  return (
    <div className="sections">
      <SectionIntro
        title="Ваши почтовые аккаунты"
        actions={
          accounts.length > 0 && (
            <>
              {shareable && (
                <button
                  type="button"
                  className="button"
                  disabled={disabled}
                  onClick={() => workspace.openDialog('shareMailboxes', shareable)}
                >
                  Подключить на всех устройствах
                </button>
              )}
              <button
                type="button"
                className="button primary"
                disabled={disabled}
                onClick={workspace.openAddAccount}
              >
                <Plus />
                Добавить
              </button>
            </>
          )
        }
      >
        Аккаунты хранятся на этом компьютере в зашифрованном виде.
      </SectionIntro>
      {accounts.length === 0 && (
        <div className="account-list">
          <p className="note">Почтовые аккаунты пока не подключены.</p>
          <button
            type="button"
            className="button primary"
            disabled={disabled}
            onClick={workspace.openAddAccount}
          >
            Подключить первый аккаунт
          </button>
        </div>
      )}
      {accounts.length > 0 && (
        <ul className="entries account-list">
          {accounts.map((account, index) => {
            const { id, email } = account;
            const { displayName, emoji, color } = applyMailboxAppearance(account, mailboxAppearance[id]);
            const name = displayName || email;
            const copy = archive.status?.accounts.find(({ accountId }) => accountId === id);
            return (
              <EntryRow
                key={id}
                mark={<RailChip emoji={emoji} name={name} color={color || colorAt(index)} />}
                title={name}
                detail={
                  <>
                    <SignInState account={account} />
                    {archive.status?.enabled && (
                      <>
                        <br />
                        {archiveProgress(copy)}
                      </>
                    )}
                  </>
                }
                actions={
                  <>
                    {offers('updateAccount') && (
                      <IconButton
                        label={`Настроить аккаунт ${email}`}
                        disabled={disabled}
                        onClick={() => workspace.openDialog('accountSettings', { accountId: id })}
                      >
                        <Settings />
                      </IconButton>
                    )}
                    {hasSenderName(account, sync) && (
                      <IconButton
                        label={`Имя отправителя для ${email}`}
                        disabled={disabled}
                        onClick={() => workspace.openDialog('senderName', { accountId: id })}
                      >
                        <Signature />
                      </IconButton>
                    )}
                    {offers('getExternalImagePreferences', 'setExternalImagePreferences') && (
                      <IconButton
                        label={`Внешние изображения для ${email}`}
                        disabled={disabled}
                        onClick={() => workspace.openDialog('externalImages', { accountId: id })}
                      >
                        <ImageIcon />
                      </IconButton>
                    )}
                    {offers('removeAccount') && !account.cloudConnection && (
                      <IconButton
                        label={`Удалить аккаунт ${email}`}
                        className="danger"
                        disabled={disabled}
                        onClick={() => remove(account)}
                      >
                        {removing === id ? <LoaderCircle className="spin" /> : <Trash2 />}
                      </IconButton>
                    )}
                  </>
                }
              >
                {copy?.error && <InlineError>Локальный архив. {copy.error}</InlineError>}
              </EntryRow>
            );
          })}
        </ul>
      )}
      {showsArchive && (
        <ArchiveSection archive={archive} accountCount={accounts.length} disabled={disabled} />
      )}
      {accounts.length > 0 && (
        <Setting name="Защищённое локальное хранение">
          <p className="note">
            Удаление аккаунта действует на этом устройстве. На других устройствах и в ранее сохранённых копиях
            аккаунт остаётся.
          </p>
        </Setting>
      )}
      {!state.demo && (
        <>
          <OfflineReadingSection
            enabled={state.snapshot.offlineReading}
            disabled={busy}
            onChange={workspace.refreshStateSnapshot}
          />
          <UpdateSettingsSection disabled={busy} />
        </>
      )}
    </div>
  );
}

/** The address, and what keeps its mail from coming. */
function SignInState({ account }: { account: PublicMailAccount }) {
  const { email, cloudConnection, oauth, authRequired } = account;
  if (cloudConnection) {
    const { status } = cloudConnection;
    const label = CLOUD_STATUS_LABELS[status];
    return (
      <>
        {email} · {status === 'reconnect_required' ? <span className="attention">{label}</span> : label}
      </>
    );
  }
  const needs = [
    ...(oauth?.needsAuthorization ? ['Нужен вход Microsoft'] : []),
    ...(authRequired ? ['Требуется повторный вход'] : []),
  ];
  return (
    <>
      {email}
      {needs.length > 0 && (
        <>
          {' · '}
          <span className="attention">{needs.join(' · ')}</span>
        </>
      )}
    </>
  );
}

/** The name lies with the settings that all devices share, so it can be set only while those can be read. */
function hasSenderName({ cloudConnection }: PublicMailAccount, sync: SyncPublicState): boolean {
  return (
    cloudConnection !== undefined &&
    cloudConnection.status !== 'disconnected' &&
    sync.connected &&
    !sync.dataKeyLocked &&
    !sync.dataKeyUnavailable &&
    offers('setSenderDisplayName')
  );
}
