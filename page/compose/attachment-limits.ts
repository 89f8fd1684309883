/*
 * Checks a letter's files against the shared limits on number and total size, and supplies the
 * error for exceeding them.
 */
import { MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS } from '../../shared/compose/draft.ts';

/** Returns whether one letter can take all these files. */
export function fitsLetter(attachments: readonly { size: number }[]): boolean {
  const size = attachments.reduce((total, attachment) => total + attachment.size, 0);
  return attachments.length <= MAX_ATTACHMENTS && size <= MAX_ATTACHMENT_BYTES;
}

/**
 * The limits are written out in the text, so it has to change together with the constants.
 */
export const letterIsFull = () =>
  new Error('К письму можно прикрепить до 20 файлов общим размером до 20 МБ.');
