/*
 * Draws the synchronization part of the settings and decides which panels fit the current sync
 * snapshot. Without a sync service only the local file exchange and a short explanation are
 * useful; otherwise sign-in, recovery or the signed-in view share one slot. A connected account
 * then gets at most one of three panels: restoring data access, handling the legacy copy, or
 * automatic sync. Automatic sync and the file dialog both hand their transfer preview to the same
 * state, which opens the review dialog. While nothing is open or running, the snapshot is polled
 * so that background progress becomes visible.
 */
import { FileDown, FileUp } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { TransferPreview } from '../../shared/sync/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { SectionIntro, Setting } from '../kit/controls/setting.tsx';
import type { SettingsSectionProps } from '../workspace/settings-section.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { AccountsFileDialog } from './accounts-file-dialog.tsx';
import { AutomaticSync } from './automatic-sync.tsx';
import { DataAccess, LegacyCopy } from './data-access.tsx';
import { PasswordRecovery } from './password-recovery.tsx';
import { SignInForm } from './sign-in-form.tsx';
import { SignedIn } from './signed-in.tsx';
import { useSyncControl } from './sync-control.tsx';
import { SyncDevicesSection } from './sync-devices-section.tsx';
import { TransferReviewDialog } from './transfer-review-dialog.tsx';
import './sync.css';

const REFRESH_MS = 5_000;

export function SyncSection({ busy, run, clearFailure, onClose }: SettingsSectionProps) {
  const { workspace, state, view } = useWorkspace();
  const { sync, stagingSyncOrigin, withoutSyncService } = state.snapshot;
  // Read from the snapshot only on the first render. Sign-in and recovery both edit this value, so
  // an address typed in one form is still there in the other.
  const [email, setEmail] = useState(sync.email);
  const [recovering, setRecovering] = useState(false);
  // The value is both the open flag and the mode of the dialog: undefined means closed.
  const [file, setFile] = useState<'export' | 'import'>();
  const [preview, setPreview] = useState<TransferPreview>();
  const control = useSyncControl({ busy, run });
  // Either flag hides the legacy copy and automatic sync panels and offers data access instead,
  // unless recovery is already open.
  const keyMissing = sync.dataKeyLocked || sync.dataKeyUnavailable;

  // As an effect event, it sees the latest workspace without becoming a dependency that restarts
  // the timer. A failed poll is dropped because the next tick tries again.
  const refresh = useEffectEvent(() => workspace.refreshStateSnapshot().catch(() => {}));
  // Polling stops during an action or while a dialog is open, so the snapshot isn't refreshed by
  // this timer under the user's hands. Closing the dialog starts a full new interval: the next
  // refresh comes 5 seconds later, not at once.
  const follows = sync.auto !== undefined && !busy && !file && !preview;
  useEffect(() => {
    if (!follows) return;
    const timer = setInterval(refresh, REFRESH_MS);
    return () => clearInterval(timer);
  }, [follows]);

  // Reached from the sign-in form and from the data access panel. A connected user recovers the
  // account that is signed in, so its address replaces whatever was typed; otherwise the typed
  // address stays.
  function recover() {
    clearFailure();
    if (sync.connected) setEmail(sync.email);
    // The wrapper around the forms is keyed by this flag, so switching it remounts the form and
    // drops its local state, such as half-filled fields.
    setRecovering(true);
  }

  function openFile(mode: 'export' | 'import') {
    clearFailure();
    setFile(mode);
  }

  return (
    <div className="sections">
      {withoutSyncService ? (
        <SectionIntro title="Синхронизация между компьютерами">
          В этой сборке не указан сервер Velmora Sync. Аккаунты можно перенести в файле.
        </SectionIntro>
      ) : (
        <>
          <SectionIntro title="Синхронизация между компьютерами">
            После входа Velmora Sync автоматически синхронизирует аккаунты и настройки.
          </SectionIntro>
          <Setting name="Аккаунт приложения">
            {stagingSyncOrigin && (
              <InlineError>
                <b>Тестовый сервер Velmora Sync</b>
                <br />
                {stagingSyncOrigin}
                {!sync.connected && (
                  <>
                    <br />
                    Для входа используйте тестовый аккаунт Velmora.
                  </>
                )}
              </InlineError>
            )}
            <div key={String(recovering)}>
              {recovering ? (
                <PasswordRecovery
                  control={control}
                  email={email}
                  signedIn={sync.connected}
                  onEmail={setEmail}
                  onBack={() => {
                    // The failure belongs to the form being left, so it is cleared before the
                    // other one appears.
                    clearFailure();
                    setRecovering(false);
                  }}
                />
              ) : sync.connected ? (
                <SignedIn control={control} sync={sync} />
              ) : (
                <SignInForm control={control} email={email} onEmail={setEmail} onForgotten={recover} />
              )}
            </div>
          </Setting>
        </>
      )}
      {view.desktop && sync.connected && !sync.legacyCopy && (
        <SyncDevicesSection key={sync.email} disabled={busy} />
      )}
      {sync.connected && keyMissing && !recovering && (
        <DataAccess control={control} sync={sync} onRecover={recover} />
      )}
      {sync.connected && !keyMissing && sync.legacyCopy && <LegacyCopy control={control} sync={sync} />}
      {sync.connected && !keyMissing && !sync.legacyCopy && (
        <AutomaticSync control={control} sync={sync} onPreview={setPreview} />
      )}
      <Setting name="Локальный файл с почтовыми аккаунтами">
        <div className="buttons">
          <button
            type="button"
            className="button"
            disabled={control.disabled}
            onClick={() => openFile('export')}
          >
            <FileDown />
            Экспорт файла
          </button>
          <button
            type="button"
            className="button"
            disabled={control.disabled}
            onClick={() => openFile('import')}
          >
            <FileUp />
            Импорт файла
          </button>
        </div>
      </Setting>
      {file && <AccountsFileDialog mode={file} onPreview={setPreview} onClose={() => setFile(undefined)} />}
      {preview && (
        <TransferReviewDialog
          key={preview.id}
          preview={preview}
          onBack={() => setPreview(undefined)}
          onClose={onClose}
        />
      )}
    </div>
  );
}
