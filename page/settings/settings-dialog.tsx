import { useState } from 'react';
import { InlineError } from '../kit/inline-error.tsx';
import { Modal } from '../kit/modal.tsx';
import { ProgressLine } from '../kit/progress-line.tsx';
import { SectionTabs } from '../kit/section-tabs.tsx';
import { useSingleAction } from '../kit/single-action.ts';
import type { DialogProps } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { SETTINGS_SECTIONS } from './settings-sections.ts';

export default function SettingsDialog({ request, onClose }: DialogProps<'settings'>) {
  const { state } = useWorkspace();
  const [tab, setTab] = useState(
    SETTINGS_SECTIONS.some((known) => known.tab === request.tab) ? request.tab : 'accounts',
  );
  const { busy, failure, run } = useSingleAction();
  const Content = SETTINGS_SECTIONS.find((section) => section.tab === tab)?.Content;

  function close() {
    if (!busy) onClose();
  }

  return (
    <Modal
      title="Настройки"
      wide
      tall
      onClose={close}
      tools={
        <SectionTabs
          label="Разделы настроек"
          tabs={SETTINGS_SECTIONS}
          current={tab}
          disabled={busy}
          onChange={setTab}
        />
      }
      footer={
        <>
          <small className="note start">Velmora Mail {state.snapshot.version}</small>
          <button type="button" className="button" disabled={busy} onClick={close}>
            Готово
          </button>
        </>
      }
    >
      {Content && <Content busy={busy} run={run} />}
      {busy && <ProgressLine>Выполняем действие…</ProgressLine>}
      {failure && <InlineError>{failure}</InlineError>}
    </Modal>
  );
}
