/** How many letters one backup file takes. */
export const MAX_BACKUP_MESSAGES = 1000;
