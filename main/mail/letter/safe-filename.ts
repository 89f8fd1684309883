import { withoutDirectionMarks, withoutGaps } from '../../../shared/text.ts';

const MAX_FILENAME_LENGTH = 200;

/** The bare file name of whatever a message calls its attachment. */
export function safeFilename(value: unknown): string {
  const path = withoutDirectionMarks(String(value || 'attachment'))
    .replaceAll('\\', '/')
    .replace(/\/+$/, '');
  const name = withoutGaps(path.slice(path.lastIndexOf('/') + 1).replace(/[\x00-\x1f\x7f]/g, ''));
  // The extension tells what opens the file.
  const extension = /\.[^.]{1,20}$/.exec(name)?.[0] ?? '';
  const isLong = name.length > MAX_FILENAME_LENGTH;
  return (isLong ? name.slice(0, MAX_FILENAME_LENGTH - extension.length) + extension : name) || 'attachment';
}
