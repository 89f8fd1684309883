const MAX_LENGTH = 180;
/** Control characters, including those that could reverse the direction of the text. */
const UNSEEN = /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/g;

/** Makes a text from outside safe for a desktop notification, on one line. */
export function notificationText(text: string): string {
  const clean = text.replace(UNSEEN, ' ').trim().slice(0, MAX_LENGTH);
  return clean.isWellFormed() ? clean : clean.toWellFormed().replace(/\ufffd$/, '');
}
