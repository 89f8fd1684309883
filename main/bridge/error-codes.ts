/*
 * Decides which error codes of the main process may reach the page. A code passes if it is in the
 * fixed set here or if the check for contact imports accepts it, so the codes of those imports
 * needn't be repeated in the set.
 */
import { isContactProviderImportErrorCode } from '../../shared/contacts/provider-import-error.ts';

/**
 * The comparison is exact and the entries mix upper and lower case, so each must be spelled just
 * as in the error that carries it.
 */
const bridgeErrorCodes: ReadonlySet<string> = new Set([
  'draft_conflict',
  'draft_sending',
  'draft_sent',
  'draft_delivery_unknown',
  'draft_send_rejected',
  'draft_not_found',
  'mail_delivery_unconfirmed',

  'google_calendar_event_conflict',
  'google_calendar_edit_forbidden',
  'google_calendar_edit_unavailable',
  'google_calendar_edit_uncertain',
  'google_calendar_invalid_request',
  'google_calendar_connection_changed',
  'google_calendar_operation_conflict',
  'GOOGLE_SYNC_SESSION_CHANGED',

  'ADDRESS_BOOK_CONFLICT',
  'ADDRESS_BOOK_INVALID',
  'ADDRESS_BOOK_OWNER_CHANGED',
  'ADDRESS_BOOK_LOCKED',
  'ADDRESS_BOOK_UNAVAILABLE',
  'ADDRESS_BOOK_LIMIT',

  'mail_reminders_unavailable',
  'mail_reminder_owner_changed',
  'mail_reminder_invalid',
  'mail_reminder_not_found',
  'mail_reminder_conflict',
  'mail_reminder_exists',
  'mail_reminder_stale',
  'mail_reminder_unavailable',
  'mail_reminder_lookup_timeout',
  'mail_reminder_limit',

  'mail_translation_invalid',
  'mail_translation_owner_changed',
  'mail_translation_busy',
  'mail_translation_too_large',
  'mail_translation_unsupported',
  'mail_translation_timeout',
  'mail_translation_unavailable',

  'mail_method_epoch_changed',
]);

/** Whether the page handles errors with this code. For other errors it gets only the message. */
export function reachesPage(code: string | undefined): code is string {
  // Undefined is ruled out first because both checks take a string, and because the function
  // promises its callers one.
  return code !== undefined && (bridgeErrorCodes.has(code) || isContactProviderImportErrorCode(code));
}
