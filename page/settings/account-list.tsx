import { Image as ImageIcon, LoaderCircle, Plus, Settings, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { applyMailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { RailChip } from '../accounts/rail/account-entry.tsx';
import { ArchiveSection, archiveProgress } from '../archive/archive-section.tsx';
import { useArchiveStatus } from '../archive/archive-status.ts';
import { OfflineReadingSection } from '../archive/offline-reading-section.tsx';
import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { confirmStep } from '../kit/confirm.tsx';
import { EntryRow } from '../kit/entry-row.tsx';
import { IconButton } from '../kit/icon-button.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import { Setting } from '../kit/setting.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import type { SettingsSectionProps } from './settings-sections.ts';
import './account-list.css';

/** The mailboxes of this computer, and what can be done with each. */
export function AccountList({ busy, run }: SettingsSectionProps) {
  const { workspace, state } = useWorkspace();
  const { accounts, drafts, mailboxAppearance, mailMutations } = state.snapshot;
  const [removing, setRemoving] = useState<string>();
  const disabled = state.demo || busy;
  const showsArchive = !state.demo && offers('getMailArchiveStatus');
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
    <section className="account-list" aria-labelledby="account-list-title">
      <header className="section-intro">
        <div>
          <h3 id="account-list-title">Ваши почтовые аккаунты</h3>
          <p className="note">Аккаунты хранятся на этом компьютере в зашифрованном виде.</p>
        </div>
        {accounts.length > 0 && (
          <button type="button" className="button" disabled={disabled} onClick={workspace.openAddAccount}>
            <Plus />
            Добавить
          </button>
        )}
      </header>
      {accounts.length === 0 && (
        <>
          <p className="note">Почтовые аккаунты пока не подключены.</p>
          <button type="button" className="button" disabled={disabled} onClick={workspace.openAddAccount}>
            Подключить первый аккаунт
          </button>
        </>
      )}
      <ul className="entries">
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
                  {[email, ...signInNotes(account)].join(' · ')}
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
      <div className="sections">
        {showsArchive && (
          <ArchiveSection archive={archive} accountCount={accounts.length} disabled={disabled} />
        )}
        {accounts.length > 0 && (
          <Setting name="Защищённое локальное хранение">
            <p className="note">
              Удаление аккаунта действует на этом устройстве. На других устройствах и в ранее сохранённых
              копиях аккаунт остаётся.
            </p>
          </Setting>
        )}
        {!state.demo && (
          <OfflineReadingSection
            enabled={state.snapshot.offlineReading}
            disabled={busy}
            onChange={workspace.refreshStateSnapshot}
          />
        )}
      </div>
    </section>
  );
}

function signInNotes({ oauth, authRequired }: PublicMailAccount): string[] {
  return [
    ...(oauth?.needsAuthorization ? ['Нужен вход Microsoft'] : []),
    ...(authRequired ? ['Требуется повторный вход'] : []),
  ];
}
