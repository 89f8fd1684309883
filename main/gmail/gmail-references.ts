import type { AccountMessageRef } from '../mail/access/mail-access.ts';
import type { FolderList } from './folder-list.ts';
import { messageGone, staleMailbox } from './gmail-errors.ts';
import { type GmailFolder, inFolder } from './gmail-folders.ts';
import { getMetadata } from './gmail-message.ts';
import type { GmailOperation } from './gmail-operation.ts';

type ReferredMessage = { id: string; folder: GmailFolder };
type Reference = Pick<AccountMessageRef, 'folder' | 'uid' | 'uidValidity' | 'exactFolder'>;
type Folders = Pick<FolderList, 'find'>;

/** The Gmail id of the referenced message and its folder. Gmail isn't asked whether it still exists. */
export async function messageRef(
  folders: Folders,
  operation: GmailOperation,
  { folder, uid, uidValidity, exactFolder }: Reference,
): Promise<ReferredMessage> {
  const { numbers } = operation;
  if (uidValidity && uidValidity !== numbers.epoch) throw staleMailbox();
  const id = numbers.lookup(uid);
  if (id === undefined) throw messageGone();
  // Listed messages name their folder exactly, because a label may differ from a system folder only in letter case.
  return { id, folder: await folders.find(operation, folder, exactFolder || Boolean(uidValidity)) };
}

/** The Gmail id of the referenced message. Fails if the message is no longer in the folder. */
export async function checkedMessage(
  folders: Folders,
  operation: GmailOperation,
  ref: Reference,
): Promise<string> {
  const { id, folder } = await messageRef(folders, operation, ref);
  const message = await getMetadata(operation.ask, id, { summary: false });
  if (!message || !inFolder(message.labelIds, folder)) throw messageGone();
  return id;
}
