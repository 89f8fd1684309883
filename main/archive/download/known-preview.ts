import type { MessageSummary } from '../../../shared/mail/message.ts';

/** The row without an empty preview, so that an update keeps the preview that is stored with the message. */
export function withKnownPreview<Summary extends MessageSummary>(
  row: Summary,
): Summary | Omit<Summary, 'preview'> {
  if (row.preview !== '') return row;
  const { preview: _preview, ...known } = row;
  return known;
}
