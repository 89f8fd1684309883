/*
 * Two panels of the sync settings for a server copy that can't be used as it stands. DataAccess
 * chooses between a passing fault, which offers another sync run, and a lasting one, which hands
 * over to the caller through onRecover. LegacyCopy offers to overwrite the old copy with the
 * accounts and settings of this computer. Both start their bridge calls through the control passed
 * in, so its one running step disables the buttons here.
 */
import { RefreshCw, Upload } from 'lucide-react';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { SyncButton, type SyncControl } from './sync-control.tsx';

type Props = { control: SyncControl; sync: SyncPublicState };

/** Shown when the data on the service can't be decrypted on this computer. */
export function DataAccess({ control, sync, onRecover }: Props & { onRecover: () => void }) {
  // Only dataKeyUnavailable leads to the retry. For whatever else made the caller show this panel,
  // the recovery button appears, and it runs no step itself, so it takes its disabled state
  // straight from the control.
  return (
    <Setting name="Доступ к зашифрованным данным">
      {sync.dataKeyUnavailable ? (
        <>
          <InlineError>
            Ключ облачных данных временно недоступен. Повторите синхронизацию, когда сервер снова ответит.
          </InlineError>
          <div className="buttons">
            <SyncButton
              control={control}
              step="runAuto"
              icon={RefreshCw}
              onClick={() => control.change('runAuto', () => requireDesktopBridge().syncRunAuto())}
            >
              Повторить синхронизацию
            </SyncButton>
          </div>
        </>
      ) : (
        <>
          <InlineError>
            Прежняя зашифрованная копия сохранена. Откройте Velmora Mail на устройстве, где данные ещё
            доступны, или используйте исходный пароль или код восстановления по ссылке из письма.
          </InlineError>
          <div className="buttons">
            <button type="button" className="button" disabled={control.disabled} onClick={onRecover}>
              Восстановить доступ
            </button>
          </div>
        </>
      )}
    </Setting>
  );
}

/** Shown when the service holds a copy in an older format, which only a computer with the mailboxes can renew. */
export function LegacyCopy({ control, sync }: Props) {
  const { workspace, state } = useWorkspace();
  // Overwriting needs at least one mailbox on this computer as the source, and isn't offered with
  // managed data keys. Without the button, the panel is just the text that sends the user to
  // another computer.
  const renews = !sync.managedDataKeys && state.snapshot.accounts.length > 0;

  async function replace() {
    const question =
      'Заменить прежнюю серверную копию аккаунтами и настройками с этого ПК? ' +
      'Данные, которые были только в прежней копии, будут потеряны.';
    // Asked before the step starts, so a refusal leaves no step running and nothing sent.
    if (!(await confirmStep(question, { confirm: 'Заменить', destructive: true }))) return;
    await control.change('replaceLegacy', async () => {
      await requireDesktopBridge().syncReplaceLegacyCopy();
      // Reached only if the replacement succeeded. The state is read again by control.change after
      // this callback returns.
      workspace.showToast('Серверная копия обновлена');
    });
  }

  return (
    <Setting name="Прежняя серверная копия">
      <InlineError>
        {sync.managedDataKeys
          ? 'Откройте Velmora Mail на компьютере, где доступна прежняя копия. Для переноса нужен сохранённый ключ.'
          : 'Войдите на ПК, где уже настроена почта, и обновите серверную копию. Затем снова войдите на других устройствах.'}
      </InlineError>
      {renews && (
        <div className="buttons">
          <SyncButton control={control} step="replaceLegacy" icon={Upload} onClick={replace}>
            Заменить копию данными с этого ПК
          </SyncButton>
        </div>
      )}
    </Setting>
  );
}
