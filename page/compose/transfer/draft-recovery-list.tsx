/*
 * Lists the recovery copies loaded by the dialog and asks the desktop bridge to restore the one
 * whose button is pressed. The work goes through the shared `run`, so all the buttons are disabled
 * meanwhile, and progress or failure appears in `status` below the list.
 */
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { DraftRecoveryEntry } from '../../../shared/compose/draft.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { DraftSummary } from './draft-summary.tsx';
import type { TransferForm } from './transfer-form.ts';

type Props = TransferForm & {
  accounts: readonly PublicMailAccount[];
  entries: readonly DraftRecoveryEntry[];
};

/** Copies of this computer's drafts from before they were shared with the other devices. */
export function DraftRecoveryList({ busy, status, run, onDone, accounts, entries }: Props) {
  const restore = (id: string) =>
    run('Восстанавливаем черновик…', async () => {
      await requireDesktopBridge().restoreDraftRecovery(id);
      // Reached only when the bridge has resolved. After a rejection the list stays as it was, and
      // the same button can be pressed again.
      onDone('Локальный черновик восстановлен');
    });

  return (
    <>
      <p>
        Восстановленный черновик появится на этом компьютере. Если письмо могло уйти с другого устройства,
        проверьте «Отправленные».
      </p>
      <ul className="transfer-drafts">
        {entries.map(({ id, accountId, ...draft }) => (
          <li key={id}>
            <span>
              <DraftSummary {...draft} email={accounts.find((account) => account.id === accountId)?.email} />
            </span>
            <button type="button" className="button" disabled={busy} onClick={() => restore(id)}>
              Восстановить
            </button>
          </li>
        ))}
      </ul>
      {status}
    </>
  );
}
