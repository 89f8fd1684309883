/*
 * Shows the account that is signed in, with its last sync time if there is one, and offers to sign
 * this computer out. Signing out goes through control.change, so the state is read again
 * afterwards and the caller can switch to the signed-out view.
 */
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { Chip } from '../kit/controls/chip.tsx';
import { formatLocalDateTime } from '../kit/format.ts';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { SyncControl } from './sync-control.tsx';

export function SignedIn({ control, sync }: { control: SyncControl; sync: SyncPublicState }) {
  const { workspace } = useWorkspace();

  // The step name matters: 'logout' is the one step for which change accepts that the connection
  // is gone. For others it would report an ended session.
  const signOut = () =>
    control.change('logout', async () => {
      // Without a confirmed revocation the user is still signed out on this device, and the
      // message says that the server didn't confirm the end of the session.
      const { revoked } = await requireDesktopBridge().syncLogout();
      workspace.showToast(
        revoked
          ? 'Вы вышли из аккаунта синхронизации'
          : 'Вы вышли на этом устройстве. Сервер не подтвердил завершение сессии.',
      );
    });

  return (
    <ul className="entries whole-details">
      <EntryRow
        mark={<Chip name={sync.email} />}
        title={
          // Takes the focus after signing in, so that another Enter doesn't press "sign out".
          <span title={sync.email} tabIndex={-1} data-focus-first>
            {sync.email}
          </span>
        }
        detail={sync.lastSynced && `Последняя синхронизация: ${formatLocalDateTime(sync.lastSynced)}`}
        actions={
          <button type="button" className="button" disabled={control.busy} onClick={signOut}>
            Выйти с этого ПК
          </button>
        }
      />
    </ul>
  );
}
