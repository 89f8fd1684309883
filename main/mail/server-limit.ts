/** The code of a temporary failure: the provider limits access to this mailbox for a while. */
export const SERVER_LIMIT = 'MAIL_SERVER_LIMIT';

/**
 * Detects such limits by their text, because providers have no common code. With the right password, Google reports
 * "Account exceeded command or bandwidth limits", others "Rate limit hit" or "Too many login attempts".
 */
const READING =
  /(?:command|bandwidth|rate|request|download|traffic) (?:limit|quota)|too many (?:requests|commands|(?:login )?attempts)/i;
const SENDING = /(?:sending|daily|hourly|rate) (?:limit|quota)|too many (?:messages|mails|login attempts)/i;

export const limitsReading = (serverText: string) => READING.test(serverText);
export const limitsSending = (serverText: string) => SENDING.test(serverText);
