/** The code of a failure that passes by itself: the provider has had enough of this mailbox for a while. */
export const SERVER_LIMIT = 'MAIL_SERVER_LIMIT';

/**
 * Providers have no common code for it. Google says "Account exceeded command or bandwidth limits" to the right password,
 * others "Rate limit hit" or "Too many login attempts".
 */
const READING =
  /(?:command|bandwidth|rate|request|download|traffic) (?:limit|quota)|too many (?:requests|commands|(?:login )?attempts)/i;
const SENDING = /(?:sending|daily|hourly|rate) (?:limit|quota)|too many (?:messages|mails|login attempts)/i;

export const limitsReading = (serverText: string) => READING.test(serverText);
export const limitsSending = (serverText: string) => SENDING.test(serverText);
