import type { MailActionKind } from '../../shared/mail/listing.ts';

export type FlagChanges = { read?: boolean; starred?: boolean };

const FLAG_CHANGES: Partial<Record<MailActionKind, FlagChanges>> = {
  read: { read: true },
  unread: { read: false },
  star: { starred: true },
  unstar: { starred: false },
};

/** What an action changes in place; nothing for one that moves the message. */
export function flagChangesOf(action: MailActionKind): FlagChanges | undefined {
  return FLAG_CHANGES[action];
}
