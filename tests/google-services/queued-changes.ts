import type { GmailMailbox } from './gmail-mailbox.ts';

/** A change of letters as the sync service is asked for it. The person's own labels are named by their folders. */
export type LetterChange = {
  ids: string[];
  addLabelIds?: string[];
  removeLabelIds?: string[];
  addFolder?: string;
  removeFolder?: string;
  untrash?: true;
};

/** What the sync service does at Gmail for a program that has queued a change. */
export function changeLetters(
  mailbox: GmailMailbox,
  operation: 'gmailModify' | 'gmailTrash',
  { ids, addLabelIds = [], removeLabelIds = [], addFolder, removeFolder, untrash }: LetterChange,
): { missingIds: string[] } {
  const add = operation === 'gmailTrash' ? ['TRASH'] : [...addLabelIds, ...labelsOf(mailbox, addFolder)];
  const remove = [...removeLabelIds, ...labelsOf(mailbox, removeFolder), ...(untrash ? ['TRASH'] : [])];
  mailbox.requireGivenByHand([...add, ...remove]);
  for (const id of ids) {
    const message = mailbox.messages.get(id);
    if (message) mailbox.changeLabels(message, add, remove);
  }
  return { missingIds: ids.filter((id) => !mailbox.messages.has(id)) };
}

/** A label whose name is taken by one of Gmail's own folders has a path with its id. */
function labelsOf({ labels }: GmailMailbox, folder: string | undefined): string[] {
  if (folder === undefined) return [];
  const label = labels.all().find(({ id, name }) => name === folder || `@gmail/label/${id}` === folder);
  if (!label) throw new Error(`Gmail has no label for the folder ${folder}`);
  return [label.id];
}
