import type { AttachmentInfo } from '../../shared/mail/message.ts';

export function isCalendarFile({ filename, contentType }: AttachmentInfo): boolean {
  return /\.ics$/i.test(filename) || /^text\/calendar(?:;|$)/i.test(contentType);
}

/** Calendars send an invitation twice: once for mail programs, without a name, and once as a file. */
export function withoutRepeatedInvitation<File extends AttachmentInfo>(files: readonly File[]): File[] {
  const isNamed = (size: number) =>
    files.some((other) => /\.ics$/i.test(other.filename) && other.size === size);
  return files.filter(
    (file) => !(file.filename === 'attachment' && isCalendarFile(file) && isNamed(file.size)),
  );
}
