import { errorCode } from '../../shared/user-error.ts';

/**
 * What follows when a mail server refuses something. Everything that asks mail servers goes by it. A server that
 * refuses is there: failures of the network are no refusals.
 */
export type Refusal =
  /** The user name, password or token is wrong. It is tried again after hours, or once it has changed or the user asks. */
  | 'sign-in'
  /** A limit or a problem of the server. The same request may work later, and is repeated ever more rarely. */
  | 'for now'
  /** The server can't do this or doesn't allow it. A retry won't help, but other requests work. */
  | 'request'
  /** The server can't read or take this letter at present. Other letters work. */
  | 'letter';

/** Returns undefined if no mail server has refused anything. */
export function refusalOf(error: unknown): Refusal | undefined {
  if (typeof error !== 'object' || error === null) return undefined;
  const { refusal, authenticationFailed, cause } = error as {
    refusal?: Refusal;
    authenticationFailed?: boolean;
    cause?: unknown;
  };
  if (refusal) return refusal;
  // The sync service is renewing the access.
  if (errorCode(error) === 'MAIL_CLOUD_AUTH_REJECTED') return 'for now';
  return authenticationFailed === true ? 'sign-in' : (smtpRefusal(error) ?? refusalOf(cause));
}

/** Whether the server has refused because the folder doesn't exist. */
export function isFolderMissing(error: unknown): boolean {
  const { mailboxMissing, serverResponseCode = '' } = (error ?? {}) as ImapAnswer;
  return mailboxMissing === true || ['NONEXISTENT', 'TRYCREATE'].includes(serverResponseCode);
}

/** Whether the server has refused because the mailbox is full. Courier only says so in its text. */
export function isMailboxFull(error: unknown): boolean {
  const { serverResponseCode, responseText = '', cause } = (error ?? {}) as ImapAnswer & { cause?: unknown };
  return (
    serverResponseCode === 'OVERQUOTA' ||
    /quota/i.test(responseText) ||
    Boolean(cause && isMailboxFull(cause))
  );
}

/** The code of a failure that lasts for hours: the provider limits how much is read from this mailbox in a day. */
export const SERVER_LIMIT = 'MAIL_SERVER_LIMIT';

/**
 * Providers have no common code for limits, only texts. With the right password, Google reports "Account exceeded
 * command or bandwidth limits", others "Rate limit hit", "Too many login attempts" or "Maximum number of connections".
 */
const DAILY_LIMIT = /(?:bandwidth|download|traffic|daily) (?:limit|quota)/i;
const LIMIT =
  /(?:command|rate|request|sending|hourly) (?:limit|quota)|too many (?:requests|commands|messages|mails|(?:login )?attempts)/i;
/** Only in answers to a sign-in: a limit on folders or flags doesn't pass. */
const SIGN_IN_LIMIT =
  /(?:too many|maximum).*(?:connections|sessions|log-?ins|attempts)|temporar|try (?:again )?later/i;

export const isDailyLimit = (serverText: string) => DAILY_LIMIT.test(serverText);
export const isLimit = (serverText: string) => isDailyLimit(serverText) || LIMIT.test(serverText);

/**
 * Response codes for problems of the server: the password or the command may be right. EXPUNGEISSUED means that
 * another program has just removed one of the messages; the others can still be changed.
 */
const SERVER_TROUBLE = ['UNAVAILABLE', 'INUSE', 'SERVERBUG', 'EXPUNGEISSUED'];

export type ImapAnswer = {
  code?: string | undefined;
  responseStatus?: string;
  responseText?: string;
  serverResponseCode?: string;
  authenticationFailed?: boolean;
  mailboxMissing?: boolean;
};

export function imapRefusal(answer: ImapAnswer): Refusal | undefined {
  const { responseStatus = '', responseText: text = '', serverResponseCode = '' } = answer;
  // Exchange accepts a wrong sign-in and then refuses every command with this text.
  const isSignIn = answer.authenticationFailed === true || /authenticated but not connected/i.test(text);
  const isPassing =
    answer.code === 'ETHROTTLE' ||
    SERVER_TROUBLE.includes(serverResponseCode) ||
    isLimit(text) ||
    (isSignIn && (serverResponseCode === 'LIMIT' || SIGN_IN_LIMIT.test(text)));
  if (isPassing) return 'for now';
  if (isSignIn) return 'sign-in';
  // The IMAP library itself refuses letters above the size that the server has announced.
  return /^(?:NO|BAD)$/.test(responseStatus) || serverResponseCode === 'APPENDLIMIT' ? 'request' : undefined;
}

/** Codes of the SMTP library, of servers, and of accounts whose browser sign-in has ended. */
const REFUSED_SIGN_IN =
  /^(?:EAUTH|AUTHENTICATIONFAILED|AUTHORIZATIONFAILED|(?:MAIL_OAUTH|MICROSOFT)_(?:SIGNIN|SETUP)_REQUIRED)$/;

function smtpRefusal(error: object): Refusal | undefined {
  const { responseCode, message } = error as { responseCode?: unknown; message?: unknown };
  const isSignIn = REFUSED_SIGN_IN.test(errorCode(error) ?? '');
  const reply = Number(responseCode);
  if (!(reply >= 400 && reply <= 599)) return isSignIn ? 'sign-in' : undefined;
  const text = String(message);
  // With 421 the server ends the connection.
  if (reply === 421 || isLimit(text)) return 'for now';
  if (isSignIn) return reply < 500 || SIGN_IN_LIMIT.test(text) ? 'for now' : 'sign-in';
  return reply < 500 ? 'letter' : 'request';
}
