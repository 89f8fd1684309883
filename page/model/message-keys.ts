import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { folderScope } from '../../shared/mail/listing.ts';
import { type MessageRef, type MessageSummary, messagePlace } from '../../shared/mail/message.ts';

// Messages never change once made, and lists of thousands ask for their keys at every turn.
const keys = new WeakMap<MessageRef, string>();

/** What tells one listed message from every other, in selections, drags, the reader and the feed. */
export function messageKey(message: MessageRef): string {
  const known = keys.get(message);
  if (known !== undefined) return known;
  const { accountId, folder, uidValidity = '', uid, methodEpoch } = message;
  const place = [accountId, folder, uidValidity, uid];
  const key = JSON.stringify(methodEpoch === undefined ? place : [...place, methodEpoch]);
  keys.set(message, key);
  return key;
}

/** Stays as it is when the letter is moved. Copies of one e-mail share it. */
export function letterKey(message: MessageSummary): string {
  const { accountId, emailId, messageId } = message;
  return JSON.stringify([accountId, emailId || messageId || messageKey(message)]);
}

/** The reference that bridge calls take, without anything else of a summary. */
export function messageRef(ref: MessageRef): MessageRef {
  return { accountId: ref.accountId, ...messagePlace(ref) };
}

export function methodEpochsByAccount(accounts: readonly PublicMailAccount[]): Record<string, number> {
  const epochs: Record<string, number> = {};
  for (const { id, cloudConnection } of accounts) {
    if (cloudConnection?.methodEpoch !== undefined) epochs[id] = cloudConnection.methodEpoch;
  }
  return epochs;
}

/** The listing scope that a message came from. */
export function feedScopeKey(message: MessageSummary, allFolders: boolean): string {
  if (!allFolders) return message.accountId;
  return folderScope(message.accountId, message.scopePath ?? message.folder);
}

export function scopeAccount(scope: string, allFolders: boolean): string {
  return allFolders ? String(JSON.parse(scope)[0]) : scope;
}
