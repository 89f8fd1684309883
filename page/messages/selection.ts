import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import { messageKey } from './message-keys.ts';

/** Every message of one sender, found by walking all pages; `messages` is absent while the walk runs. */
export type SenderSelection = {
  address: string;
  /** What was searched, in words. */
  scope: string;
  messages?: ReadonlyMap<string, MessageSummary>;
};

export type MessageSelection = {
  /** The view signature; a selection of another view is void. */
  view: string;
  /** Message keys, or selection keys while `sender` is set. */
  keys: ReadonlySet<string>;
  mode: 'manual' | 'gesture' | undefined;
  /** Where a range begins. */
  anchor: string | undefined;
  sender?: SenderSelection;
};

/** The key of a message in a sender selection: copies of one e-mail in several folders are one entry. */
export function selectionKey(message: MessageRef & { emailId?: string }, allFolders: boolean): string {
  return allFolders && message.emailId
    ? JSON.stringify([message.accountId, message.emailId])
    : messageKey(message);
}
