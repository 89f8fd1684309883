import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { folderScope } from '../../shared/mail/listing.ts';
import {
  type LetterRef,
  type MessageRef,
  type MessageSummary,
  messagePlace,
} from '../../shared/mail/message.ts';

// Message objects are immutable, and lists with thousands of them ask for keys at every change.
const keys = new WeakMap<MessageRef, string>();

/** Identifies a listed message in selections, drags, the reader and the feed. */
export function messageKey(message: MessageRef): string {
  const known = keys.get(message);
  if (known !== undefined) return known;
  const { accountId, folder, uidValidity = '', uid, methodEpoch } = message;
  const place = [accountId, folder, uidValidity, uid];
  const key = JSON.stringify(methodEpoch === undefined ? place : [...place, methodEpoch]);
  keys.set(message, key);
  return key;
}

/** Identifies the e-mail itself: it survives a move, and copies in several folders share it. */
export function letterKey(message: MessageSummary): string {
  const { accountId, emailId, messageId } = message;
  return JSON.stringify([accountId, emailId || messageId || messageKey(message)]);
}

/** The members that bridge calls need to find the message. */
export function messageRef(ref: MessageRef): MessageRef {
  return { accountId: ref.accountId, ...messagePlace(ref) };
}

/** Like `messageRef`, but the call fails if another letter has this UID now. */
export function letterRef(message: LetterRef | MessageSummary): LetterRef {
  const letter = 'date' in message ? { date: message.date, messageId: message.messageId } : message.letter;
  return { ...messageRef(message), ...(letter && { letter }) };
}

export function methodEpochsByAccount(accounts: readonly PublicMailAccount[]): Record<string, number> {
  const epochs: Record<string, number> = {};
  for (const { id, cloudConnection } of accounts) {
    if (cloudConnection?.methodEpoch !== undefined) epochs[id] = cloudConnection.methodEpoch;
  }
  return epochs;
}

export function feedScopeKey(message: MessageSummary, allFolders: boolean): string {
  if (!allFolders) return message.accountId;
  return folderScope(message.accountId, message.scopePath ?? message.folder);
}

export function scopeAccount(scope: string, allFolders: boolean): string {
  return allFolders ? String(JSON.parse(scope)[0]) : scope;
}
