import { Modal } from '../kit/modal.tsx';
import type { DialogProps } from '../workspace/dialogs.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import { AppearanceSettings } from './appearance-settings.tsx';

export default function SettingsDialog({ workspace, onClose }: DialogProps<'settings'>) {
  const { state } = useWorkspace();
  return (
    <Modal title="Настройки" wide onClose={onClose}>
      <AppearanceSettings appearance={state.appearance} onChange={workspace.changeAppearance} />
    </Modal>
  );
}
