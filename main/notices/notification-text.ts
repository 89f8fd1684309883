const MAX_LENGTH = 180;
/** Control characters, and marks with which a sender could turn the text around. */
const UNSEEN = /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/g;

/** A text of somebody else as a desktop notice may show it, on one line. */
export function notificationText(text: string): string {
  const clean = text.replace(UNSEEN, ' ').trim().slice(0, MAX_LENGTH);
  return clean.isWellFormed() ? clean : clean.toWellFormed().replace(/\ufffd$/, '');
}
