/*
 * Shows where automatic sync stands and offers the steps that fit. The parent owns both the sync
 * state and the `control` that runs the steps; this code adds the bridge calls, the confirmation
 * and the toasts. Running, pausing and pushing go through `control.change`, while pulling goes
 * through `control.take` and ends in a preview for the user to check. A conflict is resolved by
 * hand, so it makes the pull button the prominent one.
 */
import { Download, RefreshCw, Upload } from 'lucide-react';
import type { TransferPreview } from '../../shared/sync/operations.ts';
import type { AutoSyncPublicState, SyncPublicState } from '../../shared/sync/public-state.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { SyncButton, type SyncControl } from './sync-control.tsx';

type Props = {
  control: SyncControl;
  sync: SyncPublicState;
  /** Opens the received copy for review. */
  onPreview: (preview: TransferPreview) => void;
};

/** The state of automatic sync, with buttons to run, pause or resolve it. */
export function AutomaticSync({ control, sync, onPreview }: Props) {
  const { workspace } = useWorkspace();
  // A missing `auto` means that automatic sync is off: the state line disappears and a single
  // resume button replaces the run and pause buttons. `managedDataKey` hides the manual push and
  // selects the note about the key.
  const { auto, managedDataKey, managedDataKeys } = sync;
  const conflict = auto?.status === 'conflict';

  // One function serves both directions, but the step name differs, so that it matches the `step`
  // of the button that was pressed. Only pausing shows a toast, and only after the bridge call has
  // succeeded.
  const configure = (enabled: boolean) =>
    control.change(enabled ? 'enableAuto' : 'disableAuto', async () => {
      await requireDesktopBridge().syncConfigureAuto({ enabled });
      if (!enabled) workspace.showToast('Автоматическая синхронизация приостановлена');
    });

  async function push() {
    const question =
      'Заменить серверную копию текущими аккаунтами и настройками? ' +
      'Аккаунты, отсутствующие на этом ПК, исчезнут из серверной копии.';
    // The push replaces the server copy, and accounts missing on this computer vanish from it.
    // Declining returns before `control.change`, so no step starts and nothing is sent.
    if (!(await confirmStep(question, { confirm: 'Заменить', destructive: true }))) return;
    await control.change('push', async () => {
      await requireDesktopBridge().syncPush();
      workspace.showToast('Аккаунты и настройки загружены на сервер');
    });
  }

  // Only fetches the server copy and hands it to `onPreview`; nothing received is applied here. If
  // the fetch fails, `onPreview` is not called.
  const pull = () => control.take('pull', async () => onPreview(await requireDesktopBridge().syncPull()));

  return (
    <Setting name="Автоматическая синхронизация">
      {managedDataKey ? (
        <p className="note">
          Velmora хранит ключ облачных данных отдельно от пароля входа. После восстановления пароля по email
          данные откроются в этом же аккаунте.
        </p>
      ) : (
        managedDataKeys && (
          <p className="note">
            После переноса ключа восстановление пароля по email будет открывать эту зашифрованную копию.
          </p>
        )
      )}
      {auto && <AutomaticState auto={auto} />}
      <div className="buttons">
        {auto ? (
          <>
            <SyncButton
              control={control}
              step="runAuto"
              icon={RefreshCw}
              disabled={auto.status === 'syncing'}
              onClick={() => control.change('runAuto', () => requireDesktopBridge().syncRunAuto())}
            >
              Синхронизировать сейчас
            </SyncButton>
            <SyncButton control={control} step="disableAuto" onClick={() => configure(false)}>
              Приостановить
            </SyncButton>
          </>
        ) : (
          <SyncButton control={control} step="enableAuto" icon={RefreshCw} onClick={() => configure(true)}>
            Возобновить синхронизацию
          </SyncButton>
        )}
      </div>
      <div className="buttons by-hand">
        {!managedDataKey && (
          <SyncButton
            control={control}
            step="push"
            icon={Upload}
            look={conflict ? '' : 'plain'}
            onClick={push}
          >
            Отправить на сервер
          </SyncButton>
        )}
        <SyncButton
          control={control}
          step="pull"
          icon={Download}
          look={conflict ? 'primary' : 'plain'}
          onClick={pull}
        >
          Получить с сервера
        </SyncButton>
      </div>
    </Setting>
  );
}

/**
 * Turns each sync status into one message. There is no default branch, so a status added to the
 * type needs its own case here, or nothing is shown for it.
 */
function AutomaticState({ auto }: { auto: AutoSyncPublicState }) {
  switch (auto.status) {
    case 'syncing':
      return <ProgressLine>Синхронизация аккаунтов и настроек…</ProgressLine>;
    case 'ready':
      return (
        <p className="state" role="status">
          <i className="dot good" />
          Синхронизация включена
        </p>
      );
    case 'error':
      return <InlineError>{auto.error}</InlineError>;
    case 'conflict':
      // Joins account and settings conflicts into one list, accounts first. Either may be absent:
      // with `conflicts` of two names and no `settingsConflicts`, two items appear. The text
      // doubles as the React key, so entries have to differ across both lists.
      return (
        <InlineError>
          <b>Изменения на обоих компьютерах</b>
          <ul className="sync-words">
            {[...(auto.conflicts ?? []), ...(auto.settingsConflicts ?? [])].map((what) => (
              <li key={what}>{what}</li>
            ))}
          </ul>
          Нажмите «Получить с сервера» и проверьте, какие изменения применить.
        </InlineError>
      );
  }
}
