/*
 * Shows the mail accounts in the settings with their add and remove actions, followed by the
 * archive, offline reading and update sections. The parent's run wraps the removal, and its busy
 * flag, like the demo mode, disables the account controls. The archive status is obtained once
 * here and shared by the rows and the archive section. After a removal the rows change through the
 * refreshed workspace snapshot, not through local state.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { useShareableMailboxes } from '../accounts/shareable-mailboxes.ts';
import { MailArchiveSection } from '../archive/mail-archive-section.tsx';
import { useMailArchiveStatus } from '../archive/mail-archive-status.ts';
import { OfflineReadingSection } from '../archive/offline-reading-section.tsx';
import { SectionIntro, Setting } from '../kit/controls/setting.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { UpdateSettingsSection } from '../update/update-settings-section.tsx';
import type { SettingsSectionProps } from '../workspace/settings-section.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { AccountRow } from './account-row.tsx';
import './account-list.css';

export function AccountList({ busy, run }: SettingsSectionProps) {
  const { workspace, state, view } = useWorkspace();
  const { accounts, drafts, mailMutations } = state.snapshot;
  // The id of the account being removed, whose row shows a spinner; undefined while there is none.
  const [removing, setRemoving] = useState<string>();
  // The offline reading and update sections look at busy alone, since the demo doesn't render
  // them.
  const disabled = state.demo || busy;
  const showsArchive = view.desktop;
  const shareable = useShareableMailboxes();
  // The argument is true only while the settings are the topmost dialog. Once accountSettings
  // opens above them, the last key differs and it turns false.
  const archive = useMailArchiveStatus(showsArchive && state.dialogs.at(-1)?.key === 'settings');

  async function remove({ id, email }: PublicMailAccount) {
    // Counted so that the question can say how many drafts will be lost: with 2 drafts it names
    // the number 2, with none the sentence is left out.
    const own = drafts.filter(({ accountId }) => accountId === id).length;
    // The warning about changes that haven't reached the server appears only if this account is
    // among waitingAccounts; without such a list nothing is added.
    const question =
      `Удалить ${email} из приложения? Письма на почтовом сервере сохранятся.` +
      (own > 0 ? ` Локальные черновики этого аккаунта (${own}) будут удалены.` : '') +
      (mailMutations.waitingAccounts?.includes(id)
        ? ' Изменения писем и папок, которые ещё не дошли до сервера, пропадут.'
        : '');
    // Nothing has changed up to here, so a refusal needs no undoing.
    if (!(await confirmStep(question, { confirm: 'Удалить', destructive: true }))) return;
    setRemoving(id);
    // The refresh must follow the removal, or the snapshot could still hold the account. If
    // removeAccount fails, both the message and the refresh are skipped.
    await run(async () => {
      await requireDesktopBridge().removeAccount(id);
      workspace.showToast('Аккаунт удалён с этого устройства');
      await workspace.refreshStateSnapshot();
    });
    setRemoving(undefined);
  }

  // Without accounts, the button in the header gives its primary look to the one that adds the
  // first account, so a single button stands out.
  return (
    <div className="sections">
      <SectionIntro
        title="Ваши почтовые аккаунты"
        actions={
          <>
            {shareable && (
              <button
                type="button"
                className="button"
                disabled={disabled}
                onClick={() => workspace.openModal('shareMailboxes', shareable)}
              >
                Подключить на всех устройствах
              </button>
            )}
            <button
              type="button"
              className={accounts.length > 0 ? 'button primary' : 'button'}
              disabled={disabled}
              onClick={workspace.openAddAccount}
            >
              <Plus />
              Добавить
            </button>
          </>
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
          {accounts.map((account, index) => (
            <AccountRow
              key={account.id}
              account={account}
              position={index}
              archive={archive.status}
              disabled={disabled}
              isRemoved={removing === account.id}
              onRemove={() => remove(account)}
            />
          ))}
        </ul>
      )}
      {showsArchive && (
        <MailArchiveSection archive={archive} accountCount={accounts.length} disabled={disabled} />
      )}
      <Setting name="Защищённое локальное хранение">
        <p className="note">
          Удаление аккаунта действует на этом устройстве. На других устройствах и в ранее сохранённых копиях
          аккаунт остаётся.
        </p>
      </Setting>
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
