/*
 * Lets the user choose an emoji and a colour for a folder and saves them. The outer component
 * connects the dialog to the workspace, and the inner one holds two states: the marks last loaded
 * and the mark being edited. Saving sends the edited mark together with the loaded one. If the
 * failure says that the stored mark has changed meanwhile, a button loads the fresh marks, after
 * which the user can edit and save again.
 */
import { type FormEvent, useState } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import { FOLDER_APPEARANCE_CHANGED } from '../../shared/mail/folder.ts';
import { EmojiColorField, editedBadge } from '../emoji/emoji-color-field.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { folderAppearanceWithInheritance } from './folder-nodes.ts';

type Marks = { appearance: Badge; inheritedAppearance: Badge };
type Props = Marks & {
  folderPath: string;
  /** `base` is the mark that the user saw when changing it. */
  onSave: (mark: Required<Badge>, base: Badge) => Promise<void>;
  onReload: () => Promise<Marks>;
  onClose: () => void;
};

export default function AppearanceDialog({ workspace, request, onClose }: DialogProps<'folderAppearance'>) {
  const { accountId, path } = request;
  return (
    <FolderAppearanceDialog
      {...request}
      folderPath={path}
      onSave={async (mark, base) => {
        await workspace.folders.saveFolderAppearance({ accountId, path }, mark, base);
        // Reached only when saving succeeded. A rejection passes to `run` in the inner component,
        // and the dialog stays open with the error.
        onClose();
      }}
      onReload={async () => {
        // The two requests don't depend on each other. The marks are then computed from these
        // answers rather than from the props, which are as old as the dialog.
        const [snapshot, folders] = await Promise.all([
          workspace.refreshStateSnapshot(),
          requireDesktopBridge().listFolders(accountId),
        ]);
        const marks = folderAppearanceWithInheritance(
          folders,
          path,
          snapshot.folderAppearances[accountId] ?? {},
        );
        // The folder may have been deleted or renamed since the dialog opened. The error appears
        // in the dialog like a failed save.
        if (!marks) throw new Error('Папка больше недоступна. Обновите список папок.');
        return marks;
      }}
      onClose={onClose}
    />
  );
}

export function FolderAppearanceDialog(props: Props) {
  const { folderPath, onSave, onReload, onClose } = props;
  // The props give only the first value. Later changes to them don't replace it; `reload` does.
  const [marks, setMarks] = useState<Marks>(props);
  // Derived from the loaded marks on each drawing, so after a reload the edit is compared with the
  // fresh mark.
  const saved = editedBadge(marks.appearance);
  const [mark, setMark] = useState(saved);
  const { busy, failure, run } = useSingleAction();
  const emoji = mark.emoji.trim();
  // Spaces around the emoji and the case of the colour don't count: '#AABBCC' equals '#aabbcc',
  // and saving stays disabled.
  const changed = emoji !== saved.emoji || mark.color.toLowerCase() !== saved.color.toLowerCase();

  function submit(event: FormEvent) {
    event.preventDefault();
    // The base is the loaded appearance itself, not `saved`, which has passed through
    // `editedBadge` for the form.
    if (changed) void run(() => onSave({ ...mark, emoji }, marks.appearance));
  }

  // Runs through the same single action as saving, so the form is disabled meanwhile. Both states
  // are replaced, and the user's unsaved choice is lost.
  const reload = () =>
    run(async () => {
      const fresh = await onReload();
      setMarks(fresh);
      setMark(editedBadge(fresh.appearance));
    });

  return (
    <Modal title="Оформление папки" busy={busy} onClose={onClose}>
      <form className="folder-form" onSubmit={submit}>
        <p>
          <b>{folderPath}</b>
        </p>
        <p className="note">{resetText(marks.inheritedAppearance)}</p>
        <EmojiColorField value={mark} onChange={setMark} disabled={busy} />
        {failure && <InlineError>{failure}</InlineError>}
        {failure === FOLDER_APPEARANCE_CHANGED && (
          <button type="button" className="button" disabled={busy} onClick={reload}>
            Загрузить сохранённое оформление
          </button>
        )}
        <FormButtons busy={busy} disabled={!changed} onCancel={onClose}>
          {busy ? 'Сохраняем…' : 'Сохранить'}
        </FormButtons>
      </form>
    </Modal>
  );
}

/**
 * Names only what is actually inherited. With an emoji and no colour the list has one entry and no
 * «и»; with neither, the text speaks of the standard value.
 */
function resetText({ emoji, color }: Badge): string {
  const inherited = [emoji && `эмодзи ${emoji}`, color && `цвет ${color}`].filter(Boolean).join(' и ');
  return inherited
    ? `При сбросе эмодзи и цвет наследуются отдельно. Оформление родительских папок — ${inherited}.`
    : 'При сбросе эмодзи или цвета используется стандартное значение.';
}
