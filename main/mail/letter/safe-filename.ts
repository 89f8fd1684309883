import { withoutDirectionMarks, withoutGaps } from '../../../shared/text.ts';

const MAX_FILENAME_LENGTH = 200;
const MAX_READ_LENGTH = 8 * 1024;

/** Converts an attachment's name to a safe file name. */
export function safeFilename(value: unknown): string {
  // Longer names are cut first, because they would only slow down the following steps.
  const parts = withoutDirectionMarks(String(value || 'attachment').slice(-MAX_READ_LENGTH)).split(/[\\/]/);
  const name = withoutGaps((parts.findLast((part) => part !== '') ?? '').replace(/[\x00-\x1f\x7f]/g, ''));
  // The extension is kept, because it determines which program opens the file.
  const extension = /\.[^.]{1,20}$/.exec(name)?.[0] ?? '';
  const isLong = name.length > MAX_FILENAME_LENGTH;
  return (isLong ? name.slice(0, MAX_FILENAME_LENGTH - extension.length) + extension : name) || 'attachment';
}
