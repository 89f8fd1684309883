import { randomUUID } from 'node:crypto';
import {
  chmod,
  chown,
  link,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { mailOwner } from './dovecot-settings.ts';

export type StoredMessage = {
  source: string | Uint8Array;
  /** The time of arrival reported by the server; now by default. */
  receivedAt?: Date;
  read?: boolean;
  starred?: boolean;
  answered?: boolean;
  /** The server itself can't open the message, as after a damaged disk or an incomplete restore. */
  damaged?: boolean;
};

/** Creates a folder and its parents. Parents can't hold mail unless they are created themselves. */
export async function createMaildir(root: string, path: string): Promise<string> {
  let folder = root;
  await makeOwned(root);
  for (const part of path === 'INBOX' ? [] : path.split('/')) {
    folder = join(folder, part);
    await makeOwned(folder);
  }
  for (const part of ['cur', 'new', 'tmp']) await makeOwned(join(folder, part));
  return folder;
}

async function makeOwned(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await chown(folder, mailOwner.uid, mailOwner.gid);
}

let delivered = 0;

/**
 * Much faster than IMAP APPEND: a folder of 20,000 messages takes seconds. The server notices the messages when it
 * next reads the folder.
 */
export async function addToMaildir(folder: string, messages: readonly StoredMessage[]): Promise<void> {
  const batch = 50;
  for (let start = 0; start < messages.length; start += batch) {
    await Promise.all(messages.slice(start, start + batch).map((message) => addMessage(folder, message)));
  }
}

/** Adds the same letters to several folders; the server recognises them as the same. */
export async function addToMaildirs(folders: readonly string[], messages: readonly StoredMessage[]) {
  const [first = '', ...others] = folders;
  for (const message of messages) {
    const name = await addMessage(first, message);
    for (const folder of others) await link(join(first, 'cur', name), join(folder, 'cur', name));
  }
}

/** Returns the name of the message's file. */
async function addMessage(folder: string, message: StoredMessage): Promise<string> {
  const { source, receivedAt = new Date(), read, starred, answered, damaged } = message;
  // Dovecot numbers new messages in the order of these names.
  delivered += 1;
  const order = `${Math.floor(Date.now() / 1000)}.M${String(delivered).padStart(9, '0')}`;
  const flags = `${starred ? 'F' : ''}${answered ? 'R' : ''}${read ? 'S' : ''}`;
  const name = `${order}P${process.pid}.localhost:2,${flags}`;
  const temporary = join(folder, 'tmp', name);
  await writeFile(temporary, source);
  await chown(temporary, mailOwner.uid, mailOwner.gid);
  await utimes(temporary, receivedAt, receivedAt);
  if (damaged) await chmod(temporary, 0);
  await rename(temporary, join(folder, 'cur', name));
  return name;
}

/** Gives the same mail a new UIDVALIDITY, as when a mailbox was restored or created again. */
export async function renewUidValidity(folder: string): Promise<void> {
  const list = join(folder, 'dovecot-uidlist');
  const header = await readFile(list, 'utf8').catch(() => '');
  const previous = Number(/ V(\d+)/.exec(header)?.[1] ?? Math.floor(Date.now() / 1000));
  for (const name of await readdir(folder)) {
    if (name.startsWith('dovecot')) await rm(join(folder, name), { recursive: true });
  }
  const id = randomUUID().replaceAll('-', '');
  await writeFile(list, `3 V${previous + 1} N1 G${id}\n`);
  await chown(list, mailOwner.uid, mailOwner.gid);
}
