import { type MailFolder, validPath } from '../../shared/mail/folder.ts';
import { roleNamed } from '../../shared/mail/folder-roles.ts';
import { isFolderPath } from '../../shared/mail/message.ts';
import { invalidResponse } from './gmail-errors.ts';
import { isGmailId } from './gmail-values.ts';

/** Gmail has labels instead of folders, and a message can have several. A folder shows the messages with one label. */
export type GmailFolder = {
  path: string;
  /** Absent for "all mail". Gmail has no label for the archive either; its `ARCHIVE` exists only in this program. */
  label?: string;
  /** The full name of a label that the user has created. */
  name?: string;
};

export const allMail: GmailFolder = { path: '@gmail/all' };
export const INBOX = { path: 'INBOX', label: 'INBOX' } as const satisfies GmailFolder;
export const ARCHIVE = { path: 'Archive', label: 'ARCHIVE' } as const satisfies GmailFolder;
const OTHERS = [
  { path: 'Trash', label: 'TRASH' },
  { path: 'Junk', label: 'SPAM' },
  { path: 'Drafts', label: 'DRAFT' },
] as const satisfies GmailFolder[];
const SYSTEM_FOLDERS: readonly GmailFolder[] = [INBOX, { path: 'Sent', label: 'SENT' }, ARCHIVE, ...OTHERS];

/** The search for archived messages, which have no label of their own. */
const archiveQuery = '-in:inbox -in:spam -in:trash -in:drafts';
const NOT_ARCHIVED: readonly string[] = ['INBOX', 'SPAM', 'TRASH', 'DRAFT'];

/** The query parameters that list the folder's messages. */
export function folderQuery({ label }: GmailFolder) {
  return {
    labelIds: label && label !== ARCHIVE.label ? [label] : [],
    q: label === ARCHIVE.label ? archiveQuery : '',
    includeSpamTrash: label === undefined || label === 'SPAM' || label === 'TRASH',
  };
}

export function inFolder(labels: readonly string[], { label }: GmailFolder): boolean {
  if (label === undefined) return true;
  if (label === ARCHIVE.label) return !NOT_ARCHIVED.some((other) => labels.includes(other));
  return labels.includes(label);
}

/**
 * Whether Gmail lists the message in this folder. Messages in Trash and Spam keep their other labels, but are listed
 * only there and in all mail.
 */
export function inArchiveFolder(labels: readonly string[], folder: GmailFolder): boolean {
  const isForWaste = folderQuery(folder).includeSpamTrash;
  return inFolder(labels, folder) && (isForWaste || !(labels.includes('SPAM') || labels.includes('TRASH')));
}

/** The folder to show a message in: the desired one if the message is there. */
export function messageFolder(labels: readonly string[], desired: GmailFolder): GmailFolder {
  if (desired.label !== undefined && inFolder(labels, desired)) return desired;
  // A sent letter in the trash has both labels. It must count as trashed: a move out of Sent would leave it in the
  // trash, to be deleted.
  return SYSTEM_FOLDERS.find((folder) => folder !== ARCHIVE && inArchiveFolder(labels, folder)) ?? ARCHIVE;
}

/** The system folder with this name, in any letter case unless `exact` is set. */
export function systemFolder(name: string, exact: boolean): GmailFolder | undefined {
  const word = name.toLowerCase();
  return SYSTEM_FOLDERS.find(
    ({ path }) =>
      path === name || (!exact && (path.toLowerCase() === word || (word === 'spam' && path === 'Junk'))),
  );
}

/** The folders for the labels of a mailbox, in Gmail's order. */
export function foldersOf(labels: readonly unknown[]): GmailFolder[] {
  const folders = [...SYSTEM_FOLDERS];
  const taken = new Set([allMail, ...folders].map(({ path }) => path));
  for (const entry of labels) {
    const { id, name, type } = Object(entry) as Record<string, unknown>;
    if (type !== 'user' || !isGmailId(id) || !isFolderPath(name)) continue;
    const path = taken.has(name) || !isPath(name) ? `@gmail/label/${id}` : name;
    taken.add(path);
    folders.push({ path, name, label: id });
  }
  return folders;
}

/** Gmail allows label names that are no valid path. Such a label is skipped, so that the other folders still work. */
function isPath(name: string): boolean {
  try {
    return validPath(name) === name;
  } catch {
    return false;
  }
}

export function folderSummary({ path, name }: GmailFolder, paths: ReadonlySet<string>): MailFolder {
  const parentPath = path.slice(0, Math.max(0, path.lastIndexOf('/')));
  const isOwn = name !== undefined;
  return {
    path,
    name: (name ?? path).split('/').at(-1) ?? path,
    specialUse: roleNamed(path) ?? null,
    delimiter: '/',
    selectable: true,
    ...(paths.has(parentPath) && { parentPath }),
    protected: !isOwn,
    canCreateChild: isOwn,
  };
}

/** Checks a folder from a stored catalog, which may be damaged. */
export function archiveFolder({ path, labelId }: { path: string; labelId: string }): GmailFolder {
  validPath(path);
  const system = systemFolder(path, true);
  const isFit = system
    ? system.label === labelId
    : isGmailId(labelId) && path !== allMail.path && !SYSTEM_FOLDERS.some(({ label }) => label === labelId);
  if (!isFit) throw invalidResponse();
  return system ?? { path, label: labelId };
}
