/*
 * A dialog that loads the stored sender name, lets the user edit it and saves it together with the
 * value the edit began from. Loading and saving share one useSingleAction, so they have a common
 * busy flag and failure text; the separate saving flag tells the two apart. The field isn't shown
 * until a load has succeeded. After a failure the same load function serves as the retry, and it
 * replaces whatever was typed.
 */
import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { normalizeSenderDisplayName } from '../../shared/compose/sender-display-name.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { focusField } from '../kit/hands/focus.ts';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** Edits the sender name of a mailbox that is connected on all devices. */
export default function SenderNameDialog({ workspace, request, onClose }: DialogProps<'senderName'>) {
  const { accountId } = request;
  const { snapshot } = useWorkspace().state;
  // If the account is no longer in the snapshot, the address is empty, and so is the placeholder
  // cut from it.
  const email = snapshot.accounts.find(({ id }) => id === accountId)?.email ?? '';
  /** The value when editing began. A missing name differs from an empty one. */
  const [stored, setStored] = useState<{ name: string | undefined }>();
  const [text, setText] = useState('');
  const [saving, setSaving] = useState(false);
  const { busy, failure, run } = useSingleAction();
  const name = normalizeSenderDisplayName(text);
  // Saving needs a finished load, a valid name and a real change. With no stored name, an empty
  // field still counts as a change, since '' differs from undefined; with 'Анна' stored, typing
  // 'Анна' again does not.
  const ready = stored !== undefined && typeof name === 'string' && name !== stored.name;

  const load = () =>
    run(async () => {
      // Asks the bridge directly instead of using the workspace snapshot, so that a reload after a
      // refused save picks up the name as it is now.
      const { senderDisplayNames } = await requireDesktopBridge().getState();
      setStored({ name: senderDisplayNames[accountId] });
      setText(senderDisplayNames[accountId] ?? '');
    });
  const loadFirst = useEffectEvent(load);
  // Loads once on mount. The void keeps the promise from being returned to React, which expects an
  // effect to return a cleanup function or nothing.
  useEffect(() => void loadFirst(), []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!ready || busy) return;
    setSaving(true);
    await run(async () => {
      // The base lets the receiver notice that the name was changed elsewhere in the meantime. A
      // missing name is sent as '', so the distinction kept in stored ends here.
      const change = { accountId, displayName: name, base: stored.name ?? '' };
      await requireDesktopBridge().setSenderDisplayName(change);
      // Closes only after the save succeeded; an error skips this and leaves the typed text in
      // place. The snapshot is read afterwards, so the dialog doesn't wait for it.
      onClose();
      workspace.showToast('Имя отправителя сохранено');
      await workspace.reporting(workspace.refreshStateSnapshot());
    });
    setSaving(false);
  }

  return (
    <Modal title="Имя отправителя" inPlace busy={saving} onClose={onClose}>
      <form onSubmit={submit}>
        <p>
          Это имя увидят получатели писем с адреса <b>{email}</b>.
        </p>
        {stored && (
          <TextField
            ref={focusField}
            label="Имя отправителя"
            hint="Пустое поле вернёт стандартное имя ящика."
            placeholder={email.slice(0, email.lastIndexOf('@'))}
            maxLength={120}
            value={text}
            disabled={busy}
            onChange={setText}
          />
        )}
        {busy && !saving && <ProgressLine>Загружаем имя отправителя…</ProgressLine>}
        {name === null && <InlineError>Введите имя в одну строку, до 120 символов.</InlineError>}
        {failure && (
          <>
            <InlineError>{failure}</InlineError>
            <button type="button" className="link-button" disabled={busy} onClick={load}>
              {stored ? 'Загрузить сохранённую версию' : 'Повторить загрузку'}
            </button>
          </>
        )}
        <FormButtons busy={saving} disabled={busy || !ready} onCancel={onClose}>
          {saving ? 'Сохраняем…' : 'Сохранить'}
        </FormButtons>
      </form>
    </Modal>
  );
}
