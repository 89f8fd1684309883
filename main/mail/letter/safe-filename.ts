import { withoutDirectionMarks, withoutGaps } from '../../../shared/text.ts';

const MAX_FILENAME_LENGTH = 200;
const MAX_READ_LENGTH = 8 * 1024;

/** The bare file name of whatever a message calls its attachment. */
export function safeFilename(value: unknown): string {
  // Whatever is longer only holds up whoever reads it.
  const parts = withoutDirectionMarks(String(value || 'attachment').slice(-MAX_READ_LENGTH)).split(/[\\/]/);
  const name = withoutGaps((parts.findLast((part) => part !== '') ?? '').replace(/[\x00-\x1f\x7f]/g, ''));
  // The extension tells what opens the file.
  const extension = /\.[^.]{1,20}$/.exec(name)?.[0] ?? '';
  const isLong = name.length > MAX_FILENAME_LENGTH;
  return (isLong ? name.slice(0, MAX_FILENAME_LENGTH - extension.length) + extension : name) || 'attachment';
}
