/*
 * Lets the user review a prepared transfer before it touches this computer. The preview lists
 * accounts with a status, and the dialog collects two choices: which changed accounts to overwrite
 * and whether to take the settings. Applying sends these choices with the preview's id to the
 * desktop bridge, then closes the dialog and refreshes the workspace. Leaving in any other way
 * discards the prepared transfer by the same id. While an action runs, the choices, both buttons
 * and closing are blocked.
 */
import { useState } from 'react';
import type { TransferPreview } from '../../shared/sync/operations.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { applyMailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { Chip } from '../kit/controls/chip.tsx';
import { ChoiceGroup } from '../kit/controls/choice-group.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import { useWorkspace } from '../workspace/workspace.ts';

type Props = {
  preview: TransferPreview;
  /**
   * Closes only this review. It runs after cancelling and also after a successful apply.
   */
  onBack: () => void;
  /** Closes the settings as well. */
  onClose: () => void;
};
/**
 * Taken from the preview type, so the rows here follow any change in the shared definition.
 */
type ListedAccount = TransferPreview['accounts'][number];

/** Shows what a copy would change on this computer, and applies it only on request. */
export function TransferReviewDialog({ preview, onBack, onClose }: Props) {
  const { workspace, state } = useWorkspace();
  const { id, accounts, settings } = preview;
  // Addresses of changed accounts to overwrite. It starts empty, so an account the user doesn't
  // touch keeps its current settings.
  const [replaceEmails, setReplaceEmails] = useState<string[]>([]);
  // Settings are taken from the copy by default, unlike changed accounts. The value matters only
  // when the preview has settings.
  const [applySettings, setApplySettings] = useState(true);
  const { busy, failure, run } = useSingleAction();
  const { accounts: known, mailboxAppearance } = state.snapshot;

  /** A known mailbox keeps its colour. A new one gets the colour of its future place in the list. */
  function colorOf(email: string, index: number): string {
    // Addresses are compared without regard to case. No match gives -1, and reading that index
    // gives undefined, which the next lines treat as a new account.
    const place = known.findIndex((account) => account.email.toLowerCase() === email.toLowerCase());
    const account = known[place];
    const own = account && applyMailboxAppearance(account, mailboxAppearance[account.id]).color;
    // An empty own colour also falls through to the palette. With 3 known accounts, a known one at
    // place 1 gets colorAt(1), and a new one at index 0 of the preview gets colorAt(3).
    return own || colorAt(account ? place : known.length + index);
  }

  // The closing steps come after the try block, and a failure is rethrown, so a failed apply
  // leaves the dialog open with the choices intact.
  const apply = () =>
    run(async () => {
      try {
        // Without settings in the preview the applySettings key is left out altogether, rather
        // than sent as its default true.
        const choice = { id, replaceEmails, ...(settings && { applySettings }) };
        const { added, replaced, kept } = await requireDesktopBridge().applyTransfer(choice);
        workspace.showToast(
          `Добавлено: ${added} · Заменено: ${replaced} · Сохранено: ${kept}` +
            (settings && applySettings ? ' · Настройки применены' : ''),
        );
      } catch (error) {
        // The snapshot is read again after a failure too, since the state may no longer match what
        // is shown. An error of this refresh is swallowed so that it can't hide the original one.
        await workspace.refreshStateSnapshot().catch(() => {});
        throw error;
      }
      // Goes back directly instead of through leave, which would ask to discard the transfer that
      // has just been applied.
      onBack();
      workspace.raiseReload();
      await workspace.reporting(workspace.refreshStateSnapshot());
    });

  // Every way out except a successful apply passes here. The busy check also covers the modal's
  // own closing, which has no disabled state here, so a transfer isn't discarded while it is being
  // applied.
  function leave(way: () => void) {
    if (busy) return;
    requireDesktopBridge()
      .discardTransfer(id)
      // If this fails, the main process drops the copy by itself after a while.
      .catch(() => {});
    // Doesn't wait for the discard to finish, so the dialog closes at once even if the main
    // process is slow.
    way();
  }

  return (
    <Modal
      title={settings ? 'Проверка переноса аккаунтов и настроек' : 'Проверка переноса аккаунтов'}
      wide
      inPlace
      onClose={() => leave(onClose)}
      footer={
        <>
          <button type="button" className="button" disabled={busy} onClick={() => leave(onBack)}>
            Отмена
          </button>
          <button type="button" className="button primary" disabled={busy} onClick={apply}>
            Применить
          </button>
        </>
      }
    >
      <p>
        Новые аккаунты будут добавлены. Для изменённых выберите, какие настройки оставить. Аккаунты, которых
        нет в копии, остаются на этом компьютере.
      </p>
      {accounts.some(({ microsoft, authType }) => microsoft || authType) && (
        <p className="note">
          Для перенесённых аккаунтов с входом через браузер на этом ПК может понадобиться войти заново.
        </p>
      )}
      {accounts.length === 0 && <p className="note">В копии нет аккаунтов.</p>}
      <ul className="entries transfer-accounts whole-details">
        {accounts.map((account, index) => {
          // The address as spelled in the preview is both the row key and the entry in
          // replaceEmails. Choosing the copy first removes the address and then adds it, so it
          // never appears there twice.
          const { email, displayName, status } = account;
          return (
            <EntryRow
              key={email}
              mark={<Chip name={displayName || email} color={colorOf(email, index)} />}
              title={<span title={email}>{email}</span>}
              detail={<WhatChanges account={account} />}
              actions={
                status === 'changed' && (
                  <ChoiceGroup
                    label={`Настройки ${email}`}
                    value={replaceEmails.includes(email)}
                    disabled={busy}
                    choices={[
                      { value: false, label: 'Оставить текущие' },
                      { value: true, label: 'Взять из копии' },
                    ]}
                    onChange={(replace) =>
                      setReplaceEmails([
                        ...replaceEmails.filter((chosen) => chosen !== email),
                        ...(replace ? [email] : []),
                      ])
                    }
                  />
                )
              }
            />
          );
        })}
      </ul>
      {settings && (
        <SettingsChoice
          labels={settings}
          applies={applySettings}
          disabled={busy}
          onChange={setApplySettings}
        />
      )}
      {busy && <ProgressLine>Применяем настройки…</ProgressLine>}
      {failure && <InlineError>{failure}</InlineError>}
    </Modal>
  );
}

type SettingsProps = {
  /**
   * The labels double as list keys, so they have to differ from one another.
   */
  labels: readonly string[];
  applies: boolean;
  disabled: boolean;
  onChange: (applies: boolean) => void;
};

/**
 * Keeps no state of its own: the choice lives in the dialog, which needs it when applying.
 */
function SettingsChoice({ labels, applies, disabled, onChange }: SettingsProps) {
  return (
    <section className="transfer-settings">
      <h3>Настройки из серверной копии</h3>
      <ul className="sync-words">
        {labels.map((label) => (
          <li key={label}>{label}</li>
        ))}
      </ul>
      <div className="transfer-choice">
        Какие настройки использовать
        <ChoiceGroup
          label="Какие настройки использовать"
          value={applies}
          disabled={disabled}
          choices={[
            { value: true, label: 'Взять из копии' },
            { value: false, label: 'Оставить текущие' },
          ]}
          onChange={onChange}
        />
      </div>
    </section>
  );
}

/**
 * Any status other than 'unchanged' and 'changed' ends in the last branch and is shown as an
 * account to be added.
 */
function WhatChanges({ account }: { account: ListedAccount }) {
  const { status, displayName, localDisplayName } = account;
  if (status === 'unchanged') return 'Настройки совпадают';
  // Passwords are never shown, but the user must see that they differ.
  if (status === 'changed' && displayName === localDisplayName) {
    return `${displayName} · Отличаются значок или вход в почту`;
  }
  // Reached only when the names differ, so both are shown: a local "Work" and a copied "Office"
  // appear side by side.
  if (status === 'changed') return `Текущее название: ${localDisplayName} · В копии: ${displayName}`;
  return (
    <>
      <span className="transfer-new">Добавится</span> · {displayName}
    </>
  );
}
