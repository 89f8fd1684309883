import type { MessageSummary } from '../../../shared/mail/message.ts';

/** What a listing may change of a stored message. Where it has no preview, the one stored with the message stays. */
export function withKnownPreview<Summary extends MessageSummary>(
  row: Summary,
): Summary | Omit<Summary, 'preview'> {
  if (row.preview !== '') return row;
  const { preview: _preview, ...known } = row;
  return known;
}
