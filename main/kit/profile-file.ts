/** Holds the mailboxes and all that the user has made. Whoever renames it begins anew: the README and a message say so. */
export const PROFILE_FILE = 'accounts.vault';
