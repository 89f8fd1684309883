/**
 * The file with the mailboxes and everything the user made. The README and an error message mention its name, so it
 * can't change.
 */
export const PROFILE_FILE = 'accounts.vault';
