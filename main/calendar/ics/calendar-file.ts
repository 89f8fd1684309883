/*
 * Reads a calendar file from disk under a size limit and turns its bytes into checked text.
 * Decoding is separate from reading and checks type and size again, so it doesn't depend on how
 * the bytes arrived. What these checks refuse is reported as a message for the user.
 */
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { UserError } from '../../../shared/user-error.ts';
import { MAX_EVENT_COUNT } from '../calendar-events.ts';

export const MAX_ICS_BYTES = 512 * 1024;

const tooLarge = () => new UserError('Файл календаря превышает 512 КБ.');
const notCalendar = () => new UserError('Выберите файл iCalendar (.ics).');

export async function readBoundedFile(path: string): Promise<Buffer> {
  // Without O_NONBLOCK, opening a named pipe would wait forever.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const info = await file.stat();
    if (!info.isFile()) throw notCalendar();
    if (info.size > MAX_ICS_BYTES) throw tooLarge();
    // The spare byte reveals a file that grew after stat: for 100 bytes the buffer holds 101, and
    // reading 101, or fewer than 100, ends in the error below.
    const content = Buffer.alloc(info.size + 1);
    let length = 0;
    for (let read = -1; read !== 0 && length < content.length; length += read) {
      read = (await file.read(content, length)).bytesRead;
    }
    if (length !== info.size) throw new UserError('Файл изменился. Откройте его заново.');
    return content.subarray(0, length);
  } finally {
    await file.close();
  }
}

/** Decodes a calendar file. Throws if it is no calendar or has too many events. */
export function decodeFile(content: unknown): string {
  if (!(content instanceof Uint8Array) || content.length > MAX_ICS_BYTES) throw tooLarge();
  // A break inside a character makes the strict decoder fail, so only then are the folds removed
  // at byte level. Other text keeps its folds.
  const text = decodeText(content) ?? decodeText(unfolded(content));
  if (text === undefined) throw new UserError('Файл календаря должен быть в UTF-8.');
  const isCalendar =
    /^[ \t]*BEGIN:VCALENDAR[ \t]*\r?$/im.test(text) && /^[ \t]*END:VCALENDAR[ \t]*\r?$/im.test(text);
  if (text.includes('\0') || !isCalendar) throw notCalendar();
  const count = text.match(/^BEGIN:VEVENT[ \t]*\r?$/gim)?.length ?? 0;
  if (count === 0) throw new UserError('В файле .ics нет событий.');
  if (count > MAX_EVENT_COUNT) throw new UserError('В одном файле .ics может быть до 500 событий.');
  return text;
}

function decodeText(content: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content);
  } catch {
    return undefined;
  }
}

/** Some programs fold long lines inside a multi-byte character. */
function unfolded(content: Uint8Array): Uint8Array {
  // Latin-1 maps each byte to one character and back, so the replacement leaves all other bytes
  // unchanged.
  const bytes = Buffer.from(content).toString('latin1');
  return Buffer.from(bytes.replace(/\r?\n[ \t]/g, ''), 'latin1');
}
