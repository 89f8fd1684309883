const KIB = 1024;
const MIB = 1024 * KIB;

/** The maximum size of a message: composed, fetched, or as an IMAP literal. */
export const MAX_MESSAGE_BYTES = 30 * MIB;
/** The maximum length of a letter's text in UTF-16 code units, sent or received. */
export const MAX_LETTER_TEXT = 2_000_000;
export const MAX_SUBJECT = 2_000;

export const MAX_ARCHIVE_UIDS = 512;
/** The number of UIDs per request when the archive's metadata is fetched in parts. */
export const ARCHIVE_FETCH_UIDS = 64;
/** The total size of inline pictures kept when a stored letter is formatted. */
export const MAX_ARCHIVE_INLINE_BYTES = 2 * MIB;

export const PREVIEW_BYTES = 2 * KIB;
/** Read for a search snippet if the preview has no match. */
export const SEARCH_SNIPPET_BYTES = 32 * KIB;
export const MAX_SEARCH_SNIPPET_EXPANSIONS = 16;
/** The maximum number of earlier listed messages that one listing checks. */
export const MAX_LIST_VERIFY_UIDS = 512;

export const MAIL_LIST_TIMEOUT_MS = 25_000;
export const ALL_FOLDERS_LIST_TIMEOUT_MS = 45_000;

/** The time in which a provider may store its own copy of a sent letter. */
export const OWN_COPY_MS = 20_000;
