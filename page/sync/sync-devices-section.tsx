/*
 * Loads the list of signed-in devices on mount and lets the user end the session of each one
 * except this computer. Loading and revoking share one single action, so they can't overlap and
 * show their errors in the same place; the revoking id tells which of the two is running. The
 * section disappears if the service answers that it has no list.
 */
import { Monitor } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { SyncDevice } from '../../shared/sync/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { dateFormat } from '../kit/date-format.ts';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/**
 * Built once for the module and shared by the rows.
 */
const formatSessionEnd = dateFormat({ dateStyle: 'medium', timeStyle: 'short' });

/** Lists the computers that are signed in, and signs them out. */
export function SyncDevicesSection({ disabled }: { disabled: boolean }) {
  const { workspace } = useWorkspace();
  /** Null if the service has no such list. */
  const [devices, setDevices] = useState<SyncDevice[] | null>();
  // The id of the device being signed out. It changes the label on that one row and, since busy
  // covers both actions, keeps the loading line from showing during a sign-out.
  const [revoking, setRevoking] = useState<string>();
  const { busy, failure, run } = useSingleAction();

  const load = () =>
    run(async () => {
      const list = await requireDesktopBridge().listSyncDevices();
      // Turns an empty answer into null, which hides the section. Undefined still means that
      // nothing has been loaded, so after a failed first load the section stays and offers the
      // reload button.
      setDevices(list?.devices ?? null);
    });
  const loadFirst = useEffectEvent(load);
  // Runs once on mount; void keeps the promise from being taken for a cleanup function.
  useEffect(() => void loadFirst(), []);

  async function revoke({ id, name }: SyncDevice) {
    const question = `Отключить устройство «${name}»? Его сессия Velmora Sync завершится.`;
    // Asked before revoking is set, so a refusal leaves the row unchanged.
    if (!(await confirmStep(question, { confirm: 'Отключить', destructive: true }))) return;
    setRevoking(id);
    await run(async () => {
      await requireDesktopBridge().revokeSyncDevice({ id });
      // Drops the row without loading the list again, and only after the service accepted. If the
      // call throws, the device stays listed.
      setDevices((known) => known?.filter((device) => device.id !== id));
      workspace.showToast('Устройство отключено');
    });
    setRevoking(undefined);
  }

  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (devices === null) return null;
  return (
    <Setting name="Устройства">
      {busy && !revoking && <ProgressLine>Загружаем устройства…</ProgressLine>}
      {devices?.length === 0 && <p className="note">Активных сессий устройств пока нет.</p>}
      {devices && devices.length > 0 && (
        <ul className="entries">
          {devices.map((device) => (
            <EntryRow
              key={device.id}
              mark={
                <span className={device.current ? 'chip' : 'chip elsewhere'} aria-hidden="true">
                  <Monitor />
                </span>
              }
              title={<span title={device.name}>{device.name}</span>}
              detail={`${device.current ? 'Этот ПК · ' : ''}Сессия до ${formatSessionEnd(new Date(device.expiresAt))}`}
              actions={
                !device.current && (
                  <button
                    type="button"
                    className="button plain"
                    aria-label={`Отключить устройство ${device.name}`}
                    disabled={disabled || busy}
                    onClick={() => revoke(device)}
                  >
                    {revoking === device.id ? 'Отключаем…' : 'Отключить'}
                  </button>
                )
              }
            />
          ))}
        </ul>
      )}
      {failure && (
        <>
          <InlineError>{failure}</InlineError>
          <button type="button" className="link-button" disabled={disabled || busy} onClick={load}>
            Обновить список устройств
          </button>
        </>
      )}
    </Setting>
  );
}
