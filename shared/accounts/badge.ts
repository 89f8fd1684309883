/** How an account, a group or a folder is marked in lists. */
export type Badge = { emoji?: string; color?: string };
