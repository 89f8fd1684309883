/*
 * Shows one dialog for creating, renaming, moving and deleting a folder, with the contents chosen
 * by the kind of request. The form reduces each case to a single string, a name or a parent's
 * path, which the workspace action interprets by the same kind. The dialog closes only after the
 * action succeeds; after a failure it stays open with the error and the user's input.
 */
import { type FormEvent, useState } from 'react';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import type { FolderEditRequest } from '../workspace/dialog-requests.ts';
import { useWorkspace } from '../workspace/workspace.ts';

type Props = {
  edit: FolderEditRequest;
  /**
   * Undefined if the account is no longer in the snapshot; the line with the address is then left
   * out.
   */
  accountEmail: string | undefined;
  /** Receives the new name, or the new parent's path, which is empty for the account's root. */
  onSave: (value: string) => Promise<void>;
  onClose: () => void;
};

export default function FolderDialog({ workspace, request, onClose }: DialogProps<'folder'>) {
  const { accounts } = useWorkspace().state.snapshot;
  return (
    <FolderEditDialog
      edit={request}
      accountEmail={accounts.find(({ id }) => id === request.accountId)?.email}
      onSave={async (value) => {
        await workspace.folders.submitFolderDialog(request, value);
        // Must follow the awaited action. Closing earlier would hide a failure and lose the typed
        // name.
        onClose();
      }}
      onClose={onClose}
    />
  );
}

function FolderEditDialog({ edit, accountEmail, onSave, onClose }: Props) {
  // Empty except when renaming, so one comparison serves both name forms: creating needs any name,
  // renaming needs one that differs.
  const currentName = edit.kind === 'rename' ? edit.folder.name : '';
  const [name, setName] = useState(currentName);
  /** The index in the list of destinations, because the account's root has no path. */
  const [destination, setDestination] = useState('');
  const { busy, failure, run } = useSingleAction();
  const { title, action } = dialogTexts(edit);

  const typed = name.trim();
  // The state holds the option's index as a string. '' means nothing is chosen, while '0', the
  // first destination, is a non-empty string and passes the check.
  const chosen = edit.kind === 'move' && destination ? edit.destinations[Number(destination)] : undefined;
  // Deleting needs no input. A move needs a chosen entry, even one without a path, so `chosen` is
  // tested and not its path. When renaming 'Work', both 'Work' and ' Work ' leave the button
  // disabled.
  const ready =
    edit.kind === 'delete' ||
    (edit.kind === 'move' ? chosen !== undefined : typed !== '' && typed !== currentName);

  function submit(event: FormEvent) {
    event.preventDefault();
    // The readiness is checked again because a form can also be submitted with Enter. The root has
    // no path and is passed as an empty string. For a deletion `typed` is empty, and the action
    // doesn't use it.
    if (ready) void run(() => onSave(edit.kind === 'move' ? (chosen?.path ?? '') : typed));
  }

  return (
    <Modal title={title} busy={busy} onClose={onClose}>
      <form className="folder-form" onSubmit={submit}>
        {accountEmail && <p className="note">{accountEmail}</p>}
        {edit.kind === 'create' && edit.parent && <p>Родительская папка «{edit.parent.path}»</p>}
        {edit.kind === 'delete' && (
          <p>Папка «{edit.folder.path}» и письма в ней будут удалены с почтового сервера.</p>
        )}
        {edit.kind === 'move' && (
          <>
            <p>Папка «{edit.folder.path}»</p>
            <label className="field">
              Родительская папка
              <select
                required
                value={destination}
                disabled={busy}
                onChange={({ target }) => setDestination(target.value)}
              >
                <option value="" disabled>
                  Выберите папку
                </option>
                {edit.destinations.map(({ path, label }, index) => (
                  <option key={path ?? ''} value={index}>
                    {label}
                  </option>
                ))}
              </select>
            </label>
          </>
        )}
        {(edit.kind === 'create' || edit.kind === 'rename') && (
          <TextField
            label="Название папки"
            onFocus={({ target }) => {
              // After an error the typed name stays unselected, so that it can be corrected.
              if (name === currentName) target.select();
            }}
            required
            maxLength={255}
            value={name}
            disabled={busy}
            onChange={setName}
          />
        )}
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons busy={busy} disabled={!ready} destructive={edit.kind === 'delete'} onCancel={onClose}>
          {busy ? 'Выполняем…' : action}
        </FormButtons>
      </form>
    </Modal>
  );
}

/**
 * Has no default case, so under strict checks a new kind of request is a type error here until it
 * gets its texts.
 */
function dialogTexts(edit: FolderEditRequest): { title: string; action: string } {
  switch (edit.kind) {
    case 'create':
      return { title: edit.parent ? 'Создать подпапку' : 'Создать папку', action: 'Создать' };
    case 'rename':
      return { title: 'Переименовать папку', action: 'Сохранить' };
    case 'move':
      return { title: 'Переместить папку', action: 'Переместить' };
    case 'delete':
      return { title: 'Удалить папку', action: 'Удалить' };
  }
}
