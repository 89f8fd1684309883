import { useState } from 'react';
import { Modal } from '../kit/modal.tsx';
import type { SettingsTab } from '../workspace/dialog-requests.ts';
import type { DialogProps } from '../workspace/dialogs.tsx';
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
  return (
    <Modal title="Настройки" wide onClose={onClose}>
      <nav className="settings-tabs" aria-label="Разделы настроек">
        {TABS.map((choice) => (
          <button
            key={choice.tab}
            type="button"
            aria-current={choice.tab === tab || undefined}
            onClick={() => setTab(choice.tab)}
          >
            {choice.label}
          </button>
        ))}
      </nav>
      {tab === 'appearance' ? (
        <AppearanceSettings appearance={state.appearance} onChange={workspace.changeAppearance} />
      ) : (
        <AccountList />
      )}
    </Modal>
  );
}
