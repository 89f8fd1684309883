import { matches } from '../../shared/text.ts';

/** Checks the id of a message, a thread or a label. */
export const isGmailId = (value: unknown): value is string => matches(value, /^[\w-]{1,256}$/);

export const isPageToken = (value: unknown): value is string => matches(value, /^[!-~]{1,4096}$/);

/** Checks a history id. It is a text because it is too large for a JavaScript number. */
export const isHistoryId = (value: unknown): value is string => matches(value, /^[1-9]\d{0,19}$/);

export const isLaterHistory = (id: string, than: string): boolean => BigInt(id) > BigInt(than);
