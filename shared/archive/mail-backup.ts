/** How many letters one backup file takes. */
export const MAIL_BACKUP_MAX = 1000;
