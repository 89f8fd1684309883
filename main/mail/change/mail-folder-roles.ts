import { isInbox, type MailFolder } from '../../../shared/mail/folder.ts';
import {
  findStandardFolder,
  type StandardFolderName,
  standardName,
} from '../../../shared/mail/folder-roles.ts';
import { fail, folderName } from '../../kit/input/mail-input.ts';
import type { AccountMessageRef } from '../access/mail-access.ts';
import type { ImapClient, ImapFolder } from '../imap/imap-client.ts';
import { assertMailboxEpoch, isSelectableFolder } from '../imap/imap-values.ts';

/** A folder from the server or from a stored catalog, which has only the path and the special use. */
export type RoleFolder = { path: string; specialUse?: string | null } & Partial<
  Pick<ImapFolder, 'specialUseSource' | 'flags'> & Pick<MailFolder, 'selectable'>
>;

export const moveTargets: Partial<Record<string, string>> = {
  archive: 'Archive',
  trash: 'Trash',
  spam: 'Junk',
};

/** The path of a folder. A role such as "Sent" is resolved to the folder that has it. */
export async function resolveFolder(
  client: { listFolders(): Promise<readonly RoleFolder[]> },
  requested: unknown,
): Promise<string> {
  const name = folderName(requested);
  if (isInbox(name)) return 'INBOX';
  const standard = standardName(name);
  if (!standard) return name;
  const folder = findNamed(await client.listFolders(), standard);
  if (folder) return folder.path;
  if (standard === 'Junk') return fail('Папка спама отсутствует на почтовом сервере.', 'FOLDER_MISSING');
  return fail(`Папка «${name}» отсутствует на почтовом сервере`, 'FOLDER_MISSING');
}

/** The folder of a message reference: the exact path if there is a UIDVALIDITY, otherwise possibly a role. */
export function referredFolder(client: ImapClient, ref: AccountMessageRef): Promise<string> | string {
  return ref.uidValidity || ref.exactFolder ? folderName(ref.folder) : resolveFolder(client, ref.folder);
}

/** Opens the folder of a message and checks that the UID still refers to that message. */
export async function openReferredFolder(client: ImapClient, ref: AccountMessageRef): Promise<string> {
  const folder = await referredFolder(client, ref);
  await client.openMailbox(folder);
  assertMailboxEpoch(client, ref.uidValidity);
  return folder;
}

/** A folder marked as spam by the server comes before one that only has such a name. */
export function findSpamFolder<Folder extends RoleFolder>(folders: readonly Folder[]): Folder | undefined {
  const selectable = folders.filter(isSelectableFolder);
  const junk = selectable.filter(({ specialUse }) => specialUse === '\\Junk');
  return (
    junk.find(({ specialUseSource }) => specialUseSource === 'extension') ??
    selectable.find(({ flags }) => [...(flags ?? [])].some((flag) => /^\\(junk|spam)$/i.test(flag))) ??
    junk[0]
  );
}

/** The target folder of a queued move, according to a stored catalog. Unlike on the server, this never fails. */
export function folderPathFor(folders: readonly RoleFolder[], name: string, exact = false): string {
  if (exact) return name;
  if (isInbox(name)) return 'INBOX';
  const standard = standardName(name);
  return (standard && findNamed(folders, standard)?.path) ?? name;
}

function findNamed(folders: readonly RoleFolder[], name: StandardFolderName): RoleFolder | undefined {
  if (name === 'Junk') return findSpamFolder(folders);
  return findStandardFolder(folders.filter(isSelectableFolder), name);
}
