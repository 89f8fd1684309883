import type { GmailMessage } from './gmail-mailbox.ts';

type ChangeKind = 'messagesAdded' | 'messagesDeleted' | 'labelsAdded' | 'labelsRemoved';
export type Change = {
  id: bigint;
  kind: ChangeKind;
  message: Pick<GmailMessage, 'id' | 'threadId'>;
  labelIds: string[];
};

/**
 * So large that no number holds them exactly, and about to get a digit more: they can be compared neither as numbers
 * nor as texts.
 */
const FIRST_ID = 9_999_999_999_999_999_967n;
/** Ids rise with gaps. */
const STEP = 7n;

/** What has happened to a mailbox since it was filled. */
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
    /** Undefined when the mailbox doesn't know any more what came after `start`, or never had it. */
    since(start: bigint): Change[] | undefined {
      if (start < oldestStart || start > current) return undefined;
      return changes.filter(({ id }) => id > start);
    },
    /** All that has happened is forgotten: no id that a client has leads anywhere. */
    expire() {
      changes = [];
      current += STEP;
      oldestStart = current;
    },
  };
}
