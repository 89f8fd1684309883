import { matches } from '../../shared/text.ts';

/** The id of a message, a conversation or a label. */
export const isGmailId = (value: unknown): value is string => matches(value, /^[\w-]{1,256}$/);

export const isPageToken = (value: unknown): value is string => matches(value, /^[!-~]{1,4096}$/);

/** The number of a change, too large for a JavaScript number. */
export const isHistoryId = (value: unknown): value is string => matches(value, /^[1-9]\d{0,19}$/);

export const isLaterHistory = (id: string, than: string): boolean => BigInt(id) > BigInt(than);
