import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { MAX_UID, type MessagePlace, PROVISIONAL } from '../../shared/mail/message.ts';

/*
 * A place says by its UIDVALIDITY who has numbered the letter. Nothing else travels with it everywhere: to the page and back,
 * into queued changes, reminders and stored copies.
 */
type Numbered = Pick<MessagePlace, 'uidValidity'>;
type Numbering =
  /** The move that brings the letter there is still queued. */
  | 'queue'
  /** The mailbox leads to another server since, where the number means another letter. */
  | 'former server'
  /** This program itself: Gmail's own interface has no numbers. */
  | 'Gmail index'
  | 'server';

/** No server begins a number with it. */
const FORMER = '0';
/** Servers count with 32 bits, and the Gmail index begins far above. */
const MAX_UIDVALIDITY = MAX_UID;
/** In seconds: most servers number a folder by the time at which it was made. */
const FIRST_TIME = 1_000_000_000;

function numberedBy({ uidValidity = '' }: Numbered): Numbering {
  if (uidValidity === PROVISIONAL) return 'queue';
  if (uidValidity.startsWith(FORMER)) return 'former server';
  return Number(uidValidity) > MAX_UIDVALIDITY ? 'Gmail index' : 'server';
}

/** Whether only the queue and listings know the letter at this place. */
export function isProvisional(place: Numbered): boolean {
  return numberedBy(place) === 'queue';
}

/** Whether the mailbox, as it is reached now, can be asked for the letter by its number. */
export function isPresentNumber(account: MailAccount, place: Numbered): boolean {
  return !place.uidValidity || numberedBy(place) === (isManagedGmail(account) ? 'Gmail index' : 'server');
}

/** Whether no other server can mean another letter by the number. */
export function isUniqueNumber(place: Numbered): boolean {
  return numberedBy(place) === 'server' && Number(place.uidValidity) >= FIRST_TIME;
}

/** Notes that the mailbox leads to another server now. */
export function leaveServer(place: Partial<MessagePlace>): void {
  const { uidValidity = '' } = place;
  if (!uidValidity.startsWith(FORMER)) place.uidValidity = FORMER + (uidValidity || '0');
}
