import { Star } from 'lucide-react';
import type { DragEvent, MouseEvent as ReactMouseEvent } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { HighlightedText } from '../../kit/lists/highlighted-text.tsx';
import { contextMenuTriggerProps } from '../../kit/overlays/context-menu.tsx';
import { messageKey } from '../../model/message-keys.ts';
import { AttachmentIndicator, ThreadCountBadge, threadCountLabel } from './message-indicators.tsx';
import { shownPreview, shownSender } from './row-texts.ts';
import './message-row.css';

type Props = {
  message: MessageSummary & { text?: string };
  compact: boolean;
  mailbox: PublicMailAccount | undefined;
  /** Set when the list spans folders. */
  folderLabel: string | undefined;
  accountColor: string;
  time: string;
  opened: boolean;
  /** The checkbox is always in the row, but visible only during a selection. */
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

export function MessageRow(props: Props) {
  const { message, compact, mailbox, folderLabel, time, searchQuery, senderQuery } = props;
  const { threadCount, threadCountPartial } = message;
  const sender = shownSender(message.from, searchQuery, senderQuery);
  const subject = message.subject || 'Без темы';
  const preview = shownPreview(message, searchQuery, compact);
  const email = mailbox?.email ?? '';
  const account = compact ? email : mailbox?.displayName || email;
  const description = [
    ...(compact || folderLabel ? [folderLabel ? email : account, folderLabel, time] : []),
    message.hasAttachments && 'Есть вложения',
    threadCountLabel(threadCount, threadCountPartial),
  ];
  const mailboxLabel = (
    <span className="message-row-account" title={[email, folderLabel].filter(Boolean).join(' · ')}>
      {!compact && <i className="dot" style={{ background: props.accountColor }} />}
      <span className="ellipsis">{account}</span>
      {folderLabel && <span className="ellipsis">· {folderLabel}</span>}
    </span>
  );
  const openMenu = (opener: HTMLElement, x: number, y: number) => {
    if (!props.busy) props.onContextMenu(opener, x, y);
  };
  return (
    <article
      className="message-row"
      data-message={messageKey(message)}
      data-unread={!message.read || undefined}
      data-open={props.opened || undefined}
      data-checked={props.checked || undefined}
      draggable={props.onMoveDragStart !== undefined}
      onDragStart={props.onMoveDragStart}
      onDragEnd={props.onMoveDragEnd}
      onContextMenu={(event) => {
        const opener = event.currentTarget.querySelector<HTMLElement>('.message-row-open');
        if (event.defaultPrevented || !opener) return;
        event.preventDefault();
        openMenu(opener, event.clientX, event.clientY);
      }}
    >
      <label className="message-row-check">
        <input
          type="checkbox"
          aria-label={`Выбрать письмо «${subject}»`}
          checked={props.checked}
          disabled={props.busy || props.canToggle === false}
          onChange={({ nativeEvent }) =>
            props.onToggle(nativeEvent instanceof MouseEvent ? nativeEvent : NO_KEYS)
          }
        />
      </label>
      <button
        type="button"
        className="message-row-open"
        aria-label={`${message.read ? '' : 'Непрочитанное. '}${sender.text}. ${subject}`}
        aria-description={description.filter(Boolean).join(', ') || undefined}
        onClick={props.onActivate}
        {...contextMenuTriggerProps(openMenu)}
        aria-keyshortcuts="= Shift+F10"
      >
        <span className="message-row-line">
          <span className="message-row-sender">
            <b className="ellipsis" title={sender.tooltip ?? (compact ? sender.text : undefined)}>
              <HighlightedText text={sender.text} query={searchQuery} secondaryQuery={senderQuery} />
            </b>
            {compact && mailboxLabel}
          </span>
          {message.hasAttachments && <AttachmentIndicator />}
          <ThreadCountBadge count={threadCount} partial={threadCountPartial} />
          <time>{time}</time>
        </span>
        <span className="message-row-subject ellipsis" dir="auto" title={compact ? subject : undefined}>
          <HighlightedText text={subject} query={searchQuery} />
        </span>
        {preview && (
          <span className="message-row-preview ellipsis" dir="auto">
            {preview.isHit ? <HighlightedText text={preview.text} query={searchQuery} /> : preview.text}
          </span>
        )}
        {!compact && mailboxLabel}
      </button>
      <button
        type="button"
        className="icon-button small star-button message-row-star"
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
