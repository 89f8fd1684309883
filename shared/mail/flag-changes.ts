import type { MailActionKind } from './listing.ts';

/** The flags to change; a missing one stays as it is. */
export type FlagChanges = { read?: boolean; starred?: boolean };

const flagChanges: Partial<Record<MailActionKind, FlagChanges>> = {
  read: { read: true },
  unread: { read: false },
  star: { starred: true },
  unstar: { starred: false },
};

/** Returns the flags that an action changes; undefined for an action that moves the message. */
export function flagChangesOf(action: MailActionKind): FlagChanges | undefined {
  return flagChanges[action];
}
