/*
 * Renders a draft as its subject and a smaller line with address, local time and, if there are
 * any, the number of files; an empty subject gets a substitute text.
 */
import { formatLocalDateTime } from '../../kit/format.ts';

type Props = { subject: string; email: string | undefined; updatedAt: string; attachmentCount: number };

/** Shows a draft in the lists of both directions. */
export function DraftSummary({ subject, email = '', updatedAt, attachmentCount }: Props) {
  return (
    <>
      <b className="ellipsis">{subject || 'Без темы'}</b>
      <small>
        {email} · {formatLocalDateTime(updatedAt)}
        {attachmentCount > 0 && ` · файлов ${attachmentCount}`}
      </small>
    </>
  );
}
