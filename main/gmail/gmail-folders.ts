import { type MailFolder, validPath } from '../../shared/mail/folder.ts';
import { roleNamed } from '../../shared/mail/folder-roles.ts';
import { isFolderPath } from '../../shared/mail/message.ts';
import { invalidResponse } from './gmail-errors.ts';
import { isGmailId } from './gmail-values.ts';

/** Gmail has labels, and a message any number of them. A folder shows the messages with one label. */
export type GmailFolder = {
  path: string;
  /** Absent for all mail; Gmail itself has none either for its archive. */
  label?: string;
  /** The whole name of a label of the user's own. */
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

/** Finds the messages of the archive, which have no label to ask for. */
const archiveQuery = '-in:inbox -in:spam -in:trash -in:drafts';
const NOT_ARCHIVED: readonly string[] = ['INBOX', 'SPAM', 'TRASH', 'DRAFT'];

/** What a folder's messages are asked for by. */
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

/** Whether Gmail lists it there: what was thrown away keeps its labels, but is in no other folder, only in all mail. */
export function inArchiveFolder(labels: readonly string[], folder: GmailFolder): boolean {
  const isForWaste = folderQuery(folder).includeSpamTrash;
  return inFolder(labels, folder) && (isForWaste || !(labels.includes('SPAM') || labels.includes('TRASH')));
}

/** The one folder to show a message in: the desired one if it is there. */
export function messageFolder(labels: readonly string[], desired: GmailFolder): GmailFolder {
  if (desired.label !== undefined && inFolder(labels, desired)) return desired;
  // A sent letter in the trash has both labels. Moved from anywhere else it would stay there and be deleted.
  return SYSTEM_FOLDERS.find((folder) => folder !== ARCHIVE && inArchiveFolder(labels, folder)) ?? ARCHIVE;
}

/** The system folder of this name. Unless it must be exact, the name may be in any letter case. */
export function systemFolder(name: string, exact: boolean): GmailFolder | undefined {
  const word = name.toLowerCase();
  return SYSTEM_FOLDERS.find(
    ({ path }) =>
      path === name || (!exact && (path.toLowerCase() === word || (word === 'spam' && path === 'Junk'))),
  );
}

/** The folders of a mailbox with these labels, as Gmail lists them. */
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

/** Gmail lets names through that no path may be, and one such folder would stop the work on all of them. */
function isPath(name: string): boolean {
  try {
    return validPath(name) === name;
  } catch {
    return false;
  }
}

/** How the folder is shown among the others. */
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

/** The folder behind an entry of a stored catalog, which may be damaged. */
export function archiveFolder({ path, labelId }: { path: string; labelId: string }): GmailFolder {
  validPath(path);
  const system = systemFolder(path, true);
  const isFit = system
    ? system.label === labelId
    : isGmailId(labelId) && path !== allMail.path && !SYSTEM_FOLDERS.some(({ label }) => label === labelId);
  if (!isFit) throw invalidResponse();
  return system ?? { path, label: labelId };
}
