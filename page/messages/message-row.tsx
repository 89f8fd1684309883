import { Paperclip, Star } from 'lucide-react';
import type { DragEvent, MouseEvent as ReactMouseEvent } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { contextMenuTriggerProps } from '../kit/context-menu.tsx';
import { HighlightedText } from '../kit/highlighted-text.tsx';
import './message-row.css';

export type MessageRowProps = {
  message: MessageSummary;
  compact: boolean;
  mailbox: PublicMailAccount | undefined;
  /** Only where the list spans folders. */
  folderLabel: string | undefined;
  accountColor: string;
  time: string;
  opened: boolean;
  /** The checkbox is always there; the list shows it while messages are being selected. */
  checked: boolean;
  busy: boolean;
  canToggle?: boolean;
  searchQuery: string;
  senderQuery: string;
  onActivate: (event: ReactMouseEvent) => void;
  onToggle: (event: Pick<ReactMouseEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>) => void;
  onContextMenu: (opener: HTMLElement, x: number, y: number) => void;
  onToggleStar: () => void;
  onMoveDragStart: ((event: DragEvent) => void) | undefined;
  onMoveDragEnd: () => void;
};

const NO_KEYS = { ctrlKey: false, metaKey: false, shiftKey: false };

export function MessageRow(props: MessageRowProps) {
  const { message, mailbox, accountColor, time, opened, searchQuery, senderQuery, onMoveDragStart } = props;
  const sender = message.from.name || message.from.address || 'Неизвестный отправитель';
  const subject = message.subject || 'Без темы';
  return (
    <article
      className="message-row"
      data-unread={!message.read || undefined}
      data-open={opened || undefined}
      data-checked={props.checked || undefined}
      draggable={onMoveDragStart !== undefined}
      onDragStart={onMoveDragStart}
      onDragEnd={props.onMoveDragEnd}
    >
      <input
        type="checkbox"
        className="message-row-check"
        aria-label={`Выбрать письмо «${subject}»`}
        checked={props.checked}
        disabled={props.busy || props.canToggle === false}
        onChange={({ nativeEvent }) =>
          props.onToggle(nativeEvent instanceof MouseEvent ? nativeEvent : NO_KEYS)
        }
      />
      <button
        type="button"
        className="message-row-open"
        aria-label={`${message.read ? '' : 'Непрочитанное. '}${sender}. ${subject}`}
        onClick={props.onActivate}
        {...contextMenuTriggerProps(props.onContextMenu)}
      >
        <span className="message-row-line">
          <b className="ellipsis">
            <HighlightedText text={sender} query={searchQuery} secondaryQuery={senderQuery} />
          </b>
          {message.hasAttachments && <Paperclip />}
          <time>{time}</time>
        </span>
        <span className="message-row-subject ellipsis">
          <HighlightedText text={subject} query={searchQuery} />
        </span>
        {!props.compact && <span className="message-row-preview ellipsis">{message.preview}</span>}
        <span className="message-row-account">
          <i style={{ background: accountColor }} />
          <span className="ellipsis">{mailbox?.displayName || mailbox?.email}</span>
          {props.folderLabel && <span>· {props.folderLabel}</span>}
        </span>
      </button>
      <button
        type="button"
        className="icon-button small message-row-star"
        aria-label={message.starred ? 'Убрать из избранного' : 'Добавить в избранное'}
        aria-pressed={message.starred}
        disabled={props.busy}
        onClick={props.onToggleStar}
      >
        <Star />
      </button>
    </article>
  );
}
