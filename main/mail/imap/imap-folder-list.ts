import type { ImapResponse } from 'imapflow';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { ListedVersion } from '../access/mail-access.ts';
import type { ImapFolder } from './imap-client.ts';
import { ImapFailure } from './imap-failure.ts';
import { folderCounts, isSelectableFolder } from './imap-values.ts';
import {
  type Argument,
  decodePath,
  encodePath,
  getStringList,
  hasCapability,
  parseStatusList,
  specialUse,
} from './library/imap-library.ts';
import { atom, type ImapSession, textOf } from './library/imap-session.ts';

const COUNTS = ['MESSAGES', 'UNSEEN'].map(atom);
const VERSION = ['UIDNEXT', 'UIDVALIDITY', 'HIGHESTMODSEQ'].map(atom);
/** Each needs its own request. */
const MAX_ASKED_COUNTS = 1_000;
type Counts = { total?: number; unread?: number; version?: ListedVersion };

export async function listFolders(session: ImapSession, counts: boolean | 'included'): Promise<ImapFolder[]> {
  const answer = await list(session, returnOptions(session, counts !== false)).catch((error: unknown) => {
    // Some servers announce these options but don't support them.
    if (refusalOf(error) !== 'request') throw error;
    return list(session, []);
  });
  if (answer.folders.length === 0) {
    // Every mailbox has an inbox. An empty list would mean that all folders are gone.
    throw new ImapFailure('Почтовый сервер не прислал список папок.', { code: 'InvalidResponse' });
  }
  const folders = withRoles(session, answer.folders);
  if (!counts) return folders;
  if (answer.counts.size > 0) {
    return folders.map((folder) => ({ ...folder, ...answer.counts.get(folder.path) }));
  }
  return counts === 'included' ? folders : askForCounts(session, folders);
}

/** Requests the counts per folder if the server doesn't include them in the list. */
async function askForCounts(session: ImapSession, folders: readonly ImapFolder[]): Promise<ImapFolder[]> {
  const counted: ImapFolder[] = [];
  let asked = countsOf(session);
  for (const [index, folder] of folders.entries()) {
    const isAsked = index < MAX_ASKED_COUNTS && isSelectableFolder(folder);
    let known = isAsked ? await folderStatus(session, folder.path, asked) : {};
    if (isAsked && known.total === undefined && asked !== COUNTS) {
      known = await folderStatus(session, folder.path);
      // Some servers announce a change counter but reject this request.
      if (known.total !== undefined) asked = COUNTS;
    }
    counted.push({ ...folder, ...known });
  }
  return counted;
}

/** The counts of one folder; empty if the server refuses. */
export async function folderStatus(session: ImapSession, path: string, asked = COUNTS): Promise<Counts> {
  let counts: Counts = {};
  try {
    await session.execute('STATUS', [encodePath(session, path), asked], {
      STATUS: async (response) => {
        counts = statusOf(response);
      },
    });
  } catch (error) {
    if (!session.usable) throw error;
  }
  return counts;
}

export async function nextUid(session: ImapSession, path: string) {
  const values: Record<string, unknown> = {};
  await session.execute('STATUS', [encodePath(session, path), ['UIDNEXT', 'UIDVALIDITY'].map(atom)], {
    STATUS: async ({ attributes }) => {
      const items = attributes?.[1];
      if (Array.isArray(items))
        parseStatusList(items, (key, value) => Object.assign(values, { [key]: value }));
    },
  });
  return { uid: Number(values.uidNext ?? 1), uidValidity: String(values.uidValidity ?? '') };
}

/** CHILDREN is requested too, because with any option a server may leave out attributes that weren't requested. */
function returnOptions(session: ImapSession, counts: boolean): Argument[] {
  const hasRoles = hasCapability(session, 'SPECIAL-USE');
  const addsCounts = counts && hasCapability(session, 'LIST-STATUS');
  if (!addsCounts && !(hasRoles && hasCapability(session, 'LIST-EXTENDED'))) return [];
  return [
    atom('CHILDREN'),
    ...(hasRoles ? [atom('SPECIAL-USE')] : []),
    ...(addsCounts ? [atom('STATUS'), countsOf(session)] : []),
  ];
}

async function list(session: ImapSession, options: Argument[]) {
  const folders: ImapFolder[] = [];
  const counts = new Map<string, Counts>();
  // XLIST is the older command for folder roles.
  const command =
    session.capabilities.has('XLIST') && !hasCapability(session, 'SPECIAL-USE') ? 'XLIST' : 'LIST';
  await session.execute(command, ['', '*', ...(options.length > 0 ? [atom('RETURN'), options] : [])], {
    [command]: async (response) => {
      folders.push(folderOf(session, response));
    },
    STATUS: async (response) => {
      counts.set(decodedPath(session, textOf(response.attributes?.[0])), statusOf(response));
    },
  });
  return { folders, counts };
}

function folderOf(session: ImapSession, { attributes = [] }: ImapResponse): ImapFolder {
  const [flags, separator, name] = attributes;
  const path = decodedPath(session, textOf(name));
  const delimiter = separator === undefined ? undefined : (textOf(separator) ?? '');
  const end = delimiter ? path.lastIndexOf(delimiter) : -1;
  return {
    path,
    name: path.slice(end + 1),
    parentPath: path.slice(0, Math.max(end, 0)),
    ...(delimiter !== undefined && { delimiter }),
    flags: new Set(getStringList(flags)),
  };
}

function decodedPath(session: ImapSession, encoded: string | undefined): string {
  const path = decodePath(session, encoded);
  return path.toUpperCase() === 'INBOX' ? 'INBOX' : path;
}

function statusOf({ attributes }: ImapResponse): Counts {
  const values: Record<string, unknown> = {};
  const items = attributes?.[1];
  const keep = (key: string, value: unknown) => {
    values[key] = value;
  };
  if (Array.isArray(items)) parseStatusList(items, keep);
  return { ...folderCounts(values.messages, values.unseen), ...versionOf(values) };
}

function versionOf({ messages, uidNext, uidValidity, highestModseq }: Record<string, unknown>) {
  // A folder without a change counter reports 0.
  if (typeof messages !== 'number' || !uidNext || !uidValidity || !highestModseq) return {};
  const headUid = Number(uidNext) - 1;
  const version = {
    uidValidity: String(uidValidity),
    headUid,
    exists: messages,
    modseq: String(highestModseq),
  };
  return { version };
}

function countsOf(session: ImapSession): typeof COUNTS {
  return session.capabilities.has('CONDSTORE') ? [...COUNTS, ...VERSION] : COUNTS;
}

/**
 * Determines the folders' roles. The server's own marks come first; names are used only for roles that no folder is
 * marked with. A folder that can't hold letters gets no role, because every letter for it would be refused.
 */
function withRoles(session: ImapSession, folders: readonly ImapFolder[]): ImapFolder[] {
  const marks = session.capabilities.has('XLIST') || hasCapability(session, 'SPECIAL-USE');
  const candidates = folders
    .filter((folder) => folder.path !== 'INBOX' && isSelectableFolder(folder))
    .map((folder) => ({ folder, ...specialUse(marks, { name: folder.name, flags: new Set(folder.flags) }) }));
  const roles = new Map<ImapFolder, Pick<ImapFolder, 'specialUse' | 'specialUseSource'>>();
  const taken = new Set<string>();
  for (const wanted of ['extension', 'name', 'name-guess']) {
    const marked = wanted === 'extension';
    for (const { folder, flag, source } of candidates) {
      if (!flag || source !== wanted || (!marked && taken.has(flag))) continue;
      taken.add(flag);
      roles.set(folder, { specialUse: flag, specialUseSource: marked ? 'extension' : 'name' });
    }
  }
  const inbox = { specialUse: '\\Inbox', specialUseSource: 'name' } as const;
  return folders.map((folder) => ({ ...folder, ...(folder.path === 'INBOX' ? inbox : roles.get(folder)) }));
}
