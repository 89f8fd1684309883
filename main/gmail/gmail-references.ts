import type { AccountMessageRef } from '../mail/mail-provider.ts';
import type { FolderList } from './folder-list.ts';
import { messageGone, staleMailbox } from './gmail-errors.ts';
import { type GmailFolder, inFolder } from './gmail-folders.ts';
import { getMetadata } from './gmail-message.ts';
import type { GmailOperation } from './gmail-operation.ts';

type ReferredMessage = { id: string; folder: GmailFolder };
type Reference = Pick<AccountMessageRef, 'folder' | 'uid' | 'uidValidity' | 'exactFolder'>;
type Folders = Pick<FolderList, 'find'>;

/** The Gmail message that is meant, and where it was seen. Whether it is still there, Gmail must be asked. */
export async function messageRef(
  folders: Folders,
  operation: GmailOperation,
  { folder, uid, uidValidity, exactFolder }: Reference,
): Promise<ReferredMessage> {
  const { numbers } = operation;
  if (uidValidity && uidValidity !== numbers.epoch) throw staleMailbox();
  const id = numbers.lookup(uid);
  if (id === undefined) throw messageGone();
  // A listed message names its folder exactly, and a label may be called like a system folder in other letter case.
  return { id, folder: await folders.find(operation, folder, exactFolder || Boolean(uidValidity)) };
}

/** The message with its present labels. Fails when none of them puts it into the folder any more. */
export async function checkedMessage(
  folders: Folders,
  operation: GmailOperation,
  ref: Reference,
): Promise<ReferredMessage & { labels: string[] }> {
  const { id, folder } = await messageRef(folders, operation, ref);
  const message = await getMetadata(operation.ask, id, { summary: false });
  if (!message || !inFolder(message.labelIds, folder)) throw messageGone();
  return { id, folder, labels: message.labelIds };
}
