import {
  AlarmClock,
  Archive,
  ArrowLeft,
  ChevronDown,
  ChevronUp,
  FolderInput,
  Inbox,
  Mail,
  MailOpen,
  OctagonAlert,
  ShieldCheck,
  Star,
  Trash2,
} from 'lucide-react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { openMessagePlace } from '../messages/actions/message-place.ts';
import { readingPosition } from '../messages/reading/reading-sequence.ts';
import { messageKey } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import { areMessagesBusy } from '../model/selection.ts';
import { reminderFor } from '../reminders/remind-later.ts';
import { useWorkspace } from '../workspace/workspace.ts';

export function ReaderToolbar({ message }: { message: OpenMessage }) {
  const { workspace, state, view } = useWorkspace();
  const busy = areMessagesBusy(state);
  const place = openMessagePlace(message, state, view);
  const key = messageKey(message);
  const reminder = workspace.hasModal('mailReminder') && reminderFor(message, state, view);
  const read = (view.messages.find((listed) => messageKey(listed) === key) ?? message).read;
  return (
    <div className="reader-toolbar" role="toolbar" aria-label="Действия с письмом">
      <IconButton label="Вернуться к списку" data-focus-home onClick={workspace.closeOpenMessage}>
        <ArrowLeft />
      </IconButton>
      <IconButton
        label="В архив"
        disabled={busy || place.archive}
        onClick={() => workspace.messages.moveOpenMessage(message, 'archive')}
      >
        <Archive />
      </IconButton>
      <IconButton
        label={place.junk ? 'Не спам' : 'В спам'}
        disabled={busy}
        onClick={() => workspace.messages.runBulkAction([message], place.junk ? 'notSpam' : 'spam')}
      >
        {place.junk ? <ShieldCheck /> : <OctagonAlert />}
      </IconButton>
      <IconButton
        label="В корзину"
        disabled={busy || place.trash}
        onClick={() => workspace.messages.moveOpenMessage(message, 'trash')}
      >
        <Trash2 />
      </IconButton>
      {view.desktop && (
        <IconButton
          label="Переместить в папку"
          disabled={busy}
          onClick={() => workspace.openModal('move', { messages: [message] })}
        >
          <FolderInput />
        </IconButton>
      )}
      {(place.archive || place.trash) && (
        <IconButton
          label="Вернуть во входящие"
          disabled={busy}
          onClick={() => workspace.messages.moveOpenMessage(message, 'restore')}
        >
          <Inbox />
        </IconButton>
      )}
      <hr />
      <IconButton
        label={read ? 'Отметить непрочитанным' : 'Отметить прочитанным'}
        disabled={busy}
        onClick={() => workspace.messages.setMessageFlags(message, { read: !read })}
      >
        {read ? <Mail /> : <MailOpen />}
      </IconButton>
      <IconButton
        label={message.starred ? 'Убрать из избранного' : 'Добавить в избранное'}
        className="star-button"
        pressed={message.starred}
        disabled={busy}
        onClick={() => workspace.messages.setMessageFlags(message, { starred: !message.starred })}
      >
        <Star />
      </IconButton>
      {reminder && (
        <IconButton
          label="Напомнить позже"
          onClick={() => workspace.openModal('mailReminder', { ...reminder, id: crypto.randomUUID() })}
        >
          <AlarmClock />
        </IconButton>
      )}
      <Sequence />
    </div>
  );
}

/** Shows the letter's position in the list, with buttons for its neighbours. */
function Sequence() {
  const { workspace, state, view } = useWorkspace();
  const { label, group, previous, next, canFetchNext } = readingPosition(state, view);
  const grouped = group !== undefined;
  return (
    <div className="reader-sequence" role="group" aria-label="Соседние письма">
      <small className="count" title={group} aria-live={grouped ? 'polite' : undefined}>
        {label}
      </small>
      <IconButton
        label="Предыдущее письмо"
        disabled={!previous}
        shortcut={grouped ? { key: 'ArrowLeft', hint: '←' } : undefined}
        onClick={workspace.messages.openPrevious}
      >
        <ChevronUp />
      </IconButton>
      <IconButton
        label="Следующее письмо"
        busy={state.autoAdvance !== undefined}
        disabled={!state.autoAdvance && !next && !canFetchNext}
        shortcut={grouped ? { key: 'ArrowRight', hint: '→' } : undefined}
        onClick={workspace.messages.openNext}
      >
        <ChevronDown />
      </IconButton>
    </div>
  );
}
