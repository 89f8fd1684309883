/*
 * Shows a modal that switches between exporting drafts, importing them and restoring local copies.
 * The dialog owns the one running action with its progress text and failure, and hands them to the
 * current mode as a `TransferForm`. A mode calls `run` for its work and `onDone` after success,
 * which closes the dialog. The selection for the export is held here as well, so it outlives a
 * switch to another mode and back.
 */
import { useEffect, useState } from 'react';
import type { DraftRecoveryEntry } from '../../../shared/compose/draft.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { ChoiceGroup } from '../../kit/controls/choice-group.tsx';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { ProgressLine } from '../../kit/controls/progress-line.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { useSingleAction } from '../../kit/state/single-action.ts';
import type { DialogProps } from '../../workspace/dialog-props.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { DraftExportForm } from './draft-export-form.tsx';
import { DraftImportForm } from './draft-import-form.tsx';
import { DraftRecoveryList } from './draft-recovery-list.tsx';
import type { TransferForm } from './transfer-form.ts';
import './draft-transfer.css';

const MODES = [
  { value: 'export', label: 'Экспорт' },
  { value: 'import', label: 'Импорт' },
  { value: 'recovery', label: 'Локальные копии' },
] as const;
type Mode = (typeof MODES)[number]['value'];

/** Exports drafts with their files for another computer and imports them from there. */
export default function DraftTransferDialog({ workspace, onClose }: DialogProps<'draftTransfer'>) {
  const { state, view } = useWorkspace();
  // Shared drafts are left out of the export list, and they don't count when the first mode is
  // chosen below.
  const drafts = view.drafts.filter(({ shared }) => !shared);
  // Evaluated at mount only, so drafts that come or go later don't switch the mode under the user.
  const [mode, setMode] = useState<Mode>(drafts.length > 0 ? 'export' : 'import');
  // Starts with the first drafts up to the limit. The ids of drafts that vanish later stay in this
  // state and are filtered out where the selection is passed to the export form.
  const [selected, setSelected] = useState(drafts.slice(0, MAX_TRANSFER_DRAFTS).map(({ id }) => id));
  const [progress, setProgress] = useState('');
  const [recovery, setRecovery] = useState<readonly DraftRecoveryEntry[]>([]);
  const { busy, failure, setFailure, run } = useSingleAction();

  // The mode for local copies isn't offered until this list arrives with at least one entry. A
  // failure to load it appears in the same place as a failed transfer.
  useEffect(() => {
    requireDesktopBridge()
      .listDraftRecovery()
      .then(setRecovery, (error: unknown) => setFailure(errorMessage(error)));
  }, [setFailure]);

  const form: TransferForm = {
    busy,
    status: (
      <>
        {failure && <InlineError>{failure}</InlineError>}
        {busy && <ProgressLine>{progress}</ProgressLine>}
      </>
    ),
    run(text, work) {
      // Set before the work starts, so the progress line doesn't show the text of the previous
      // action.
      setProgress(text);
      return run(work);
    },
    // The refresh isn't awaited: the dialog closes and the toast appears without waiting for the
    // new state.
    onDone(text) {
      onClose();
      workspace.showToast(text);
      void workspace.reporting(workspace.refreshStateSnapshot());
    },
    clearFailure: () => setFailure(''),
  };

  return (
    <Modal title="Перенос черновиков" wide busy={busy} onClose={onClose}>
      <ChoiceGroup
        label="Направление переноса"
        choices={MODES.filter((choice) => choice.value !== 'recovery' || recovery.length > 0)}
        value={mode}
        disabled={busy}
        onChange={(wanted) => {
          setMode(wanted);
          // The failure belongs to the mode being left and would otherwise be shown in the next
          // one.
          setFailure('');
        }}
      />
      {mode === 'recovery' && (
        <DraftRecoveryList {...form} accounts={state.snapshot.accounts} entries={recovery} />
      )}
      {mode === 'import' && <DraftImportForm {...form} />}
      {mode === 'export' && (
        <DraftExportForm
          {...form}
          accounts={state.snapshot.accounts}
          drafts={drafts}
          selected={selected.filter((id) => drafts.some((draft) => draft.id === id))}
          onSelect={setSelected}
        />
      )}
    </Modal>
  );
}
