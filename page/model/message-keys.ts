import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { folderScope } from '../../shared/mail/listing.ts';
import { type MessageRef, type MessageSummary, messagePlace } from '../../shared/mail/message.ts';

export const messageKey = keptFor((message: MessageRef) => {
  const { accountId, folder, uidValidity = '', uid, methodEpoch } = message;
  const place = [accountId, folder, uidValidity, uid];
  return JSON.stringify(methodEpoch === undefined ? place : [...place, methodEpoch]);
});

/** Message objects are immutable, and lists with thousands of them ask for keys at every change. */
function keptFor<Message extends MessageRef>(keyOf: (message: Message) => string) {
  const keys = new WeakMap<Message, string>();
  return (message: Message): string => {
    const known = keys.get(message);
    if (known !== undefined) return known;
    const key = keyOf(message);
    keys.set(message, key);
    return key;
  };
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
