import { MessagesSquare, Paperclip } from 'lucide-react';
import { pluralRu } from '../../kit/format.ts';

/** The size of a conversation as text; empty for a single message. */
export function threadCountLabel(count: number | undefined, partial: boolean | undefined): string {
  if (!count || count < 2) return '';
  if (partial) return `В цепочке не менее ${count} писем`;
  return `В цепочке ${pluralRu(count, 'письмо', 'письма', 'писем')}`;
}

type ThreadCountProps = { count: number | undefined; partial: boolean | undefined; icon?: boolean };

/** Hidden from screen readers: the row's description already has this text. */
export function ThreadCountBadge({ count, partial, icon = false }: ThreadCountProps) {
  const label = threadCountLabel(count, partial);
  if (!label) return null;
  return (
    <span className="tag count thread-count" title={label} aria-hidden="true">
      {icon && <MessagesSquare />}
      {count}
      {partial && '+'}
    </span>
  );
}

export function AttachmentIndicator() {
  return (
    <span className="attachment-mark" title="Есть вложения" aria-hidden="true">
      <Paperclip />
    </span>
  );
}
