import type { MailActionKind } from './listing.ts';

/** The marks of a message that are to be different; an absent one stays as it is. */
export type FlagChanges = { read?: boolean; starred?: boolean };

const flagChanges: Partial<Record<MailActionKind, FlagChanges>> = {
  read: { read: true },
  unread: { read: false },
  star: { starred: true },
  unstar: { starred: false },
};

/** What an action changes in place; nothing for one that moves the message. */
export function flagChangesOf(action: MailActionKind): FlagChanges | undefined {
  return flagChanges[action];
}
