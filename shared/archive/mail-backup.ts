/** The maximum number of letters in one backup file. */
export const MAIL_BACKUP_MAX = 1000;
