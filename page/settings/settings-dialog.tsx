/*
 * Hosts the settings sections as tabs in one modal and coordinates their work. A section either
 * runs an action through the shared `run`, which gives `busy` and `failure` for the whole dialog,
 * or reports longer work of its own through `onOwnWork`. Either kind locks the tabs and the done
 * button, and `close` decides what a request to close means at that moment.
 */
import { Activity, useState } from 'react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { SectionTabs } from '../kit/controls/section-tabs.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import type { OwnWork } from '../workspace/settings-section.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { SETTINGS_SECTIONS } from './settings-sections.ts';

export default function SettingsDialog({ workspace, request, onClose }: DialogProps<'settings'>) {
  const { state } = useWorkspace();
  const sections = SETTINGS_SECTIONS.filter(({ needsDesktop }) => !needsDesktop || window.velmora);
  // A requested tab may have been filtered out, as `sync` is without the desktop bridge; the
  // dialog then opens on `accounts`. The request sets only the initial tab.
  const [tab, setTab] = useState(
    sections.some((known) => known.tab === request.tab) ? request.tab : 'accounts',
  );
  const { busy, failure, setFailure, run } = useSingleAction();
  const [ownWork, setOwnWork] = useState<OwnWork>();
  const isWorking = busy || ownWork !== undefined;

  // The demo check sits inside the callback so that its error takes the same path as a failed
  // action and the action itself never starts.
  const runSettingsAction = (action: () => Promise<void>) =>
    run(async () => {
      if (state.demo) throw new Error('Выйдите из демонстрационного режима, чтобы изменить настройки.');
      await action();
    });

  // Closing is ignored while a shared action runs. During a section's own work it only asks for a
  // cancel, if the work offers one, and the dialog stays open; the user closes it afterwards.
  function close() {
    if (busy) return;
    if (ownWork) return ownWork.cancel?.();
    onClose();
    const { calendarMonth } = request;
    // The month comes without a day, so "2025-03" would reopen the calendar at "2025-03-01".
    if (calendarMonth !== undefined) workspace.openModal('calendar', { initialStart: `${calendarMonth}-01` });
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
          tabs={sections}
          current={tab}
          disabled={isWorking}
          onChange={setTab}
        />
      }
      footer={
        <>
          <small className="note start">Velmora Mail {state.snapshot.version}</small>
          <button type="button" className="button" disabled={isWorking} onClick={close}>
            Готово
          </button>
        </>
      }
    >
      {sections.map(({ tab: own, Content }) => (
        // Hidden sections stay mounted, so a half-filled form survives a look at another section.
        <Activity key={own} mode={own === tab ? 'visible' : 'hidden'}>
          <Content
            busy={busy}
            run={runSettingsAction}
            clearFailure={() => setFailure('')}
            onClose={close}
            onOwnWork={setOwnWork}
          />
        </Activity>
      ))}
      {busy && <ProgressLine>Выполняем действие…</ProgressLine>}
      {failure && <InlineError>{failure}</InlineError>}
    </Modal>
  );
}
