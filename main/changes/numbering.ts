import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { MAX_UID, type MessagePlace, PROVISIONAL } from '../../shared/mail/message.ts';

/*
 * The UIDVALIDITY of a place shows who assigned the UID. It is used for this because it is the only field that is
 * kept everywhere: on the page, in queued changes, reminders and stored copies.
 */
type Numbered = Pick<MessagePlace, 'uidValidity'>;
type Numbering =
  /** Provisional: the move to this place is still queued. */
  | 'queue'
  /** Assigned by this program, because Gmail's API has no UIDs. */
  | 'Gmail index'
  | 'server';

/** Servers use 32 bits; the numbers of the Gmail index begin far above. */
const MAX_UIDVALIDITY = MAX_UID;
/** In seconds. Most servers use a folder's creation time as its UIDVALIDITY, so larger values are unique. */
const FIRST_TIME = 1_000_000_000;

function numberedBy({ uidValidity = '' }: Numbered): Numbering {
  if (uidValidity === PROVISIONAL) return 'queue';
  return Number(uidValidity) > MAX_UIDVALIDITY ? 'Gmail index' : 'server';
}

/** Returns true if the place is provisional: the server doesn't know it. */
export function isProvisional(place: Numbered): boolean {
  return numberedBy(place) === 'queue';
}

/** Returns true if the mailbox's current server can find the letter by this UID. */
export function isPresentNumber(account: MailAccount, place: Numbered): boolean {
  return !place.uidValidity || numberedBy(place) === (isManagedGmail(account) ? 'Gmail index' : 'server');
}

/** Returns true if the UID can't belong to another letter on another server. */
export function isUniqueNumber(place: Numbered): boolean {
  return numberedBy(place) === 'server' && Number(place.uidValidity) >= FIRST_TIME;
}
