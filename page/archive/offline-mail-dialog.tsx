/*
 * Lists the letters kept for offline reading and shows the text of the chosen one beside the list.
 * The list is loaded through the bridge, and the dialog moves from progress to an error, a hint
 * for an empty list, or the letters. Choosing a letter makes no further request, because its text
 * came with the list.
 */
import { useState } from 'react';
import type { OfflineMessage } from '../../shared/archive/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { handleGridArrowKeys } from '../kit/lists/grid-keys.ts';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useLoaded } from '../kit/state/loaded.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import './archive.css';

/** The texts of recently opened letters, readable without a server. */
export default function OfflineMailDialog({ onClose }: DialogProps<'offline'>) {
  // The async wrapper turns an error thrown while getting the bridge into a rejected promise, so
  // it takes the same path as a failed request.
  const { value: messages, failure } = useLoaded(async () => requireDesktopBridge().listOfflineMessages());
  // Holds the very object from `messages`. The pressed state of a list button compares by
  // identity, so a copy with equal fields would not be marked.
  const [chosen, setChosen] = useState<OfflineMessage>();

  return (
    <Modal title="Офлайн-письма" wide onClose={onClose}>
      {failure !== undefined && <InlineError>{errorMessage(failure)}</InlineError>}
      {!messages && failure === undefined && <ProgressLine>Загружаем офлайн-кэш…</ProgressLine>}
      {messages?.length === 0 && (
        <p>Откройте письмо, когда есть связь. Оно появится здесь для чтения без сети.</p>
      )}
      {messages && messages.length > 0 && (
        <div className="offline-mail">
          <section aria-label="Сохранённые письма" onKeyDown={handleGridArrowKeys}>
            {messages.map((message) => (
              <button
                key={offlineMessageKey(message)}
                type="button"
                className="list-item"
                aria-pressed={message === chosen}
                onClick={() => setChosen(message)}
              >
                <b className="ellipsis">{message.subject || 'Без темы'}</b>
                <small className="ellipsis">{senderOf(message)}</small>
              </button>
            ))}
          </section>
          <OfflineLetter key={chosen && offlineMessageKey(chosen)} message={chosen} />
        </div>
      )}
      <div className="modal-actions">
        <button type="button" className="button primary" onClick={onClose}>
          Готово
        </button>
      </div>
    </Modal>
  );
}

/**
 * The dialog gives this component a key made from the letter, so choosing another letter mounts it
 * anew instead of updating it in place.
 */
function OfflineLetter({ message }: { message: OfflineMessage | undefined }) {
  if (!message) return <p className="note">Выберите письмо в списке.</p>;
  return (
    <article aria-label="Текст письма">
      <h3>{message.subject || 'Без темы'}</h3>
      <small>{senderOf(message)}</small>
      <p>{message.text || 'В письме нет текста.'}</p>
      {message.truncated && <p className="note">Полный текст длинного письма доступен при подключении.</p>}
    </article>
  );
}

/**
 * Uses `||` because a missing name can be an empty string, which `??` would keep, leaving the
 * sender blank.
 */
const senderOf = ({ from }: OfflineMessage) => from.name || from.address;

/**
 * A UID identifies a message only within its folder and UID validity, so all four parts are
 * needed. JSON keeps them apart: joined with a dash, "a-b" and "c" would equal "a" and "b-c".
 */
const offlineMessageKey = ({ accountId, folder, uidValidity, uid }: OfflineMessage) =>
  JSON.stringify([accountId, folder, uidValidity, uid]);
