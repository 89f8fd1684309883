import { fail, folderName } from '../kit/mail-input.ts';
import type { ImapClient, ImapFolder } from './imap/imap-client.ts';
import { assertMailboxEpoch, isSelectableFolder } from './imap/imap-values.ts';
import type { AccountMessageRef } from './mail-provider.ts';

/** A folder of the server, or one of a stored catalogue, which keeps only the path and the special use. */
export type RoleFolder = { path: string; specialUse?: string | null } & Partial<
  Pick<ImapFolder, 'specialUseSource' | 'flags'>
>;
type Role = 'sent' | 'archive' | 'trash' | 'drafts';

/** In the order of preference. Gmail has no archive but one folder with all mail. */
const SPECIAL_USES: Record<Role, readonly string[]> = {
  sent: ['\\Sent'],
  archive: ['\\Archive', '\\All'],
  trash: ['\\Trash'],
  drafts: ['\\Drafts'],
};

/** Where an action puts a message. */
export const moveTargets: Partial<Record<string, string>> = {
  archive: 'Archive',
  trash: 'Trash',
  spam: 'Junk',
};

/** The path of the folder that is meant: a role such as "Sent" becomes the folder that has it. */
export async function resolveFolder(
  client: { listFolders(): Promise<readonly RoleFolder[]> },
  requested: unknown,
): Promise<string> {
  const name = folderName(requested);
  const word = name.toLowerCase();
  if (word === 'inbox') return 'INBOX';
  if (word === 'junk' || word === 'spam') {
    const spam = findSpamFolder(await client.listFolders());
    return spam?.path ?? fail('Папка спама отсутствует на почтовом сервере.', 'FOLDER_MISSING');
  }
  if (!isRole(word)) return name;
  const folders = await client.listFolders();
  const folder = withRole(folders, word) ?? folders.find(({ path }) => path.toLowerCase() === word);
  return folder?.path ?? fail(`Папка «${name}» отсутствует на почтовом сервере`, 'FOLDER_MISSING');
}

/** Where a reference points: with a UIDVALIDITY to exactly its path, otherwise its folder may be a role. */
export function referredFolder(client: ImapClient, ref: AccountMessageRef): Promise<string> | string {
  return ref.uidValidity || ref.exactFolder ? folderName(ref.folder) : resolveFolder(client, ref.folder);
}

/** Opens the folder of a message and makes sure that the UID still means that message. */
export async function openReferredFolder(client: ImapClient, ref: AccountMessageRef): Promise<string> {
  const folder = await referredFolder(client, ref);
  await client.openMailbox(folder);
  assertMailboxEpoch(client, ref.uidValidity);
  return folder;
}

/** What the server itself marked as spam goes before a folder that only has such a name. */
export function findSpamFolder<Folder extends RoleFolder>(folders: readonly Folder[]): Folder | undefined {
  const selectable = folders.filter(isSelectableFolder);
  const junk = selectable.filter(({ specialUse }) => specialUse === '\\Junk');
  return (
    junk.find(({ specialUseSource }) => specialUseSource === 'extension') ??
    selectable.find(({ flags }) => [...(flags ?? [])].some((flag) => /^\\(junk|spam)$/i.test(flag))) ??
    junk[0]
  );
}

/** Where a queued move will put a message, judged by a stored catalogue. Unlike the server it never refuses. */
export function folderPathFor(folders: readonly RoleFolder[], name: string, exact = false): string {
  if (exact) return name;
  const word = name.toLowerCase();
  if (word === 'inbox') return 'INBOX';
  const spam = word === 'junk' || word === 'spam';
  if (!spam && !isRole(word)) return name;
  const folder = spam ? findSpamFolder(folders) : withRole(folders, word);
  return (folder ?? folders.find(({ path }) => path.toLowerCase() === word))?.path ?? name;
}

function isRole(word: string): word is Role {
  return Object.hasOwn(SPECIAL_USES, word);
}

function withRole<Folder extends RoleFolder>(folders: readonly Folder[], role: Role): Folder | undefined {
  const candidates = SPECIAL_USES[role].map((use) => folders.find(({ specialUse }) => specialUse === use));
  return candidates.find((folder) => folder !== undefined);
}
