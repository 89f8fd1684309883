import type { FolderPathChange } from '../../shared/mail/folder.ts';
import { UserError } from '../../shared/user-error.ts';
import type { GmailLabel } from './gmail-label-store.ts';
import type { GmailMailbox } from './gmail-mailbox.ts';
import { GoogleRefusal } from './refusals.ts';

type FolderChange = { path: string; parentPath?: string; name: string };

/** Makes a queued change at Gmail as the sync service does. */
export function carryOutChange(mailbox: GmailMailbox, operation: string, input: object): unknown {
  try {
    return operation === 'gmailModify' || operation === 'gmailTrash'
      ? changeLetters(mailbox, operation, input as LetterChange)
      : changeFolder(mailbox, operation, input as FolderChange);
  } catch (error) {
    if (!(error instanceof GoogleRefusal)) throw error;
    const code = error.status === 409 ? 'FOLDER_CONFLICT' : 'GMAIL_API_INVALID';
    throw new UserError(error.message, { code, cause: error });
  }
}

/** A change of letters as sent to the sync service. The person's own labels are given by their folder paths. */
type LetterChange = {
  ids: string[];
  addLabelIds?: string[];
  removeLabelIds?: string[];
  addFolder?: string;
  removeFolder?: string;
  untrash?: true;
};

function changeLetters(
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

/** Folders are labels with "/" in their names, so those below a folder are renamed with it. */
function changeFolder({ labels, ...mailbox }: GmailMailbox, operation: string, input: FolderChange) {
  const { path, parentPath, name } = input;
  const below = (parent: string | undefined, leaf: string) => (parent ? `${parent}/${leaf}` : leaf);
  if (operation === 'createMailFolder') return { path: labels.add(below(parentPath, name)).name };
  const label = labelOf(labels.all(), path);
  const inside = labels.all().filter((other) => other.name.startsWith(`${label.name}/`));
  if (operation === 'deleteMailFolder') {
    if (inside.length > 0) throw new UserError('The label has others below it', { code: 'FOLDER_NOT_EMPTY' });
    return mailbox.deleteLabel(label.id);
  }
  const [, parent, leaf = ''] = /^(?:(.*)\/)?(.*)$/s.exec(label.name) ?? [];
  const target = operation === 'renameMailFolder' ? below(parent, name) : below(parentPath, leaf);
  const previousName = label.name;
  const renamedPaths = [label, ...inside].map((other): [string, string] => {
    const before = other.name;
    return [before, labels.rename(other.id, target + before.slice(previousName.length)).name];
  });
  return { path: target, previousPath: path, renamedPaths, delimiter: '/' } satisfies FolderPathChange;
}

const labelsOf = ({ labels }: GmailMailbox, folder: string | undefined): string[] =>
  folder === undefined ? [] : [labelOf(labels.all(), folder).id];

/** Finds a folder's label. If the name is also that of a Gmail folder, the path contains the label's id. */
function labelOf(labels: readonly GmailLabel[], folder: string): GmailLabel {
  const label = labels.find(
    ({ id, name, type }) => type === 'user' && (name === folder || `@gmail/label/${id}` === folder),
  );
  if (!label) throw new UserError(`No label for the folder ${folder}`, { code: 'FOLDER_MISSING' });
  return label;
}
