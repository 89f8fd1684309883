import { useState } from 'react';
import type { DialogProps } from '../app/dialogs.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import { Modal } from '../kit/modal.tsx';
import { ProgressLine } from '../kit/progress-line.tsx';
import { useSingleAction } from '../kit/single-action.ts';
import type { SettingsTab } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { AccountList } from './account-list.tsx';
import { AppearanceSettings } from './appearance-settings.tsx';

const TABS: { tab: SettingsTab; label: string }[] = [
  { tab: 'accounts', label: 'Почтовые аккаунты' },
  { tab: 'appearance', label: 'Темы и оформление' },
];

export default function SettingsDialog({ workspace, request, onClose }: DialogProps<'settings'>) {
  const { state } = useWorkspace();
  const [tab, setTab] = useState(TABS.some((known) => known.tab === request.tab) ? request.tab : 'accounts');
  const { busy, failure, run } = useSingleAction();

  function close() {
    if (!busy) onClose();
  }

  return (
    <Modal title="Настройки" wide onClose={close}>
      <nav className="settings-tabs" aria-label="Разделы настроек">
        {TABS.map((choice) => (
          <button
            key={choice.tab}
            type="button"
            aria-current={choice.tab === tab || undefined}
            data-focus-first={choice.tab === tab || undefined}
            disabled={busy}
            onClick={() => setTab(choice.tab)}
          >
            {choice.label}
          </button>
        ))}
      </nav>
      {tab === 'appearance' ? (
        <AppearanceSettings appearance={state.appearance} onChange={workspace.changeAppearance} />
      ) : (
        <AccountList busy={busy} run={run} />
      )}
      {busy && <ProgressLine>Выполняем действие…</ProgressLine>}
      {failure && <InlineError>{failure}</InlineError>}
      <footer className="modal-actions">
        <small className="settings-version note">Velmora Mail {state.snapshot.version}</small>
        <button type="button" className="button" disabled={busy} onClick={close}>
          Готово
        </button>
      </footer>
    </Modal>
  );
}
