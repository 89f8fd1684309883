import type { GmailMessage } from './gmail-mailbox.ts';

type ChangeKind = 'messagesAdded' | 'messagesDeleted' | 'labelsAdded' | 'labelsRemoved';
export type Change = {
  id: bigint;
  kind: ChangeKind;
  message: Pick<GmailMessage, 'id' | 'threadId'>;
  labelIds: string[];
};

/**
 * Too large for an exact number, and about to get one more digit, so that ids can be compared neither as numbers nor
 * as texts.
 */
const FIRST_ID = 9_999_999_999_999_999_967n;
/** Ids increase with gaps. */
const STEP = 7n;

/** The changes to a mailbox since it was filled. */
export function createHistory() {
  let changes: Change[] = [];
  let current = FIRST_ID;
  let oldestStart = FIRST_ID;
  return {
    current: () => current,
    add(kind: ChangeKind, { id, threadId }: GmailMessage, labelIds: string[] = []) {
      current += STEP;
      changes.push({ id: current, kind, message: { id, threadId }, labelIds });
      return current;
    },
    /** Returns undefined if the changes after `start` are no longer known, or if `start` never existed. */
    since(start: bigint): Change[] | undefined {
      if (start < oldestStart || start > current) return undefined;
      return changes.filter(({ id }) => id > start);
    },
    /** Forgets all changes, so that every id held by a client is invalid. */
    expire() {
      changes = [];
      current += STEP;
      oldestStart = current;
    },
  };
}
