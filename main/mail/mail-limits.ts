const KIB = 1024;
const MIB = 1024 * KIB;

/** One message: built, fetched, or the largest literal taken from an IMAP server. */
export const MAX_MESSAGE_BYTES = 30 * MIB;
/** The text of one letter, sent or received, in UTF-16 code units. */
export const MAX_LETTER_TEXT = 2_000_000;
export const MAX_SUBJECT = 2_000;

export const MAX_ARCHIVE_UIDS = 512;
/** UIDs per metadata fetch when the archive's fetch is split. */
export const ARCHIVE_FETCH_UIDS = 64;
/** Inline pictures kept when a stored raw message is formatted. */
export const MAX_ARCHIVE_INLINE_BYTES = 2 * MIB;

export const PREVIEW_BYTES = 2 * KIB;
/** Fetched for a search snippet when the preview holds no match. */
export const SEARCH_SNIPPET_BYTES = 32 * KIB;
export const MAX_SEARCH_SNIPPET_EXPANSIONS = 16;
/** Messages listed earlier whose presence one listing confirms. */
export const MAX_LIST_VERIFY_UIDS = 512;

export const MAIL_LIST_TIMEOUT_MS = 25_000;
export const ALL_FOLDERS_LIST_TIMEOUT_MS = 45_000;
