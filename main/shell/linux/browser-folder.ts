import { mkdir, mkdtemp, readdir, rm, statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { UserError } from '../../../shared/user-error.ts';
import { isOutOfSpace } from '../../kit/files/storage-failure.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { isSnap } from './snap.ts';

type Options = {
  /** The path of the browser's program. */
  browser: string;
  /** The profile's directory for the browser's files. */
  directory: string;
  /** Keeps the files in memory, for a browser that records what its window shows. */
  inMemory?: boolean | undefined;
};

/** The directory of the browser's folders, and the beginning of their names. */
type Place = { directory: string; prefix: string };

/** Three times the size of what the browser writes. */
const BROWSER_BYTES = 4 * 1024 * 1024;
/** The type number of a file system in memory. */
const TMPFS = 0x01021994;

/**
 * Creates a new folder for each start, because a killed browser may leave a locked one. On a full disk it is in memory,
 * so that mail can still be read.
 */
export async function createBrowserFolder({ browser, directory, inMemory }: Options) {
  const onDisk = { directory, prefix: 'browser-' };
  await removeLeftFolders(onDisk);
  const snap = snapDirectory(browser);
  const memory = { directory: snap ?? '/dev/shm', prefix: 'velmora-' };
  if ((await foldersIn(memory)).length > 0) await removeLeftFolders(ofProfile(memory, directory));
  const haveRoom = await Promise.all([directory, tmpdir()].map(hasRoom));
  const isInMemory = snap !== undefined || inMemory === true || haveRoom.includes(false);
  const place = isInMemory ? ofProfile(memory, directory) : onDisk;
  try {
    await mkdir(place.directory, { recursive: true, mode: 0o700 });
    return { folder: await mkdtemp(join(place.directory, place.prefix)), isInMemory };
  } catch (cause) {
    if (snap === undefined || isOutOfSpace(cause)) throw profileUnusable(place.directory, cause);
    throw new UserError(
      `Нет папки ${dirname(snap)}, или в неё нельзя писать. Без неё браузер Chromium из snap не открыть. Она появляется при входе на рабочий стол: войдите под своим именем и запустите программу там.`,
      { cause },
    );
  }
}

/**
 * A browser that is a snap can read neither hidden folders nor the real /tmp. This directory, also in memory, is the one
 * that it shares with the user's other programs, wherever XDG_RUNTIME_DIR points.
 */
function snapDirectory(browser: string): string | undefined {
  if (!isSnap(browser)) return undefined;
  return `/run/user/${process.getuid?.()}/snap.${basename(browser)}`;
}

/**
 * All profiles share the directories in memory, so the name identifies the profile. It is short, because the browser may
 * create a socket in its folder: with a path of more than 107 bytes it would end at once.
 */
function ofProfile({ directory, prefix }: Place, profile: string): Place {
  // Loaded only here, because it would delay every window by 6 ms.
  const { hash } = process.getBuiltinModule('node:crypto');
  return { directory, prefix: `${prefix}${hash('sha256', profile).slice(0, 8)}-` };
}

async function removeLeftFolders(place: Place): Promise<void> {
  const left = await foldersIn(place);
  await Promise.allSettled(left.map((path) => rm(path, { recursive: true, force: true })));
}

async function foldersIn({ directory, prefix }: Place): Promise<string[]> {
  const names = await readdir(directory).catch(() => []);
  return names.filter((name) => name.startsWith(prefix)).map((name) => join(directory, name));
}

async function hasRoom(directory: string): Promise<boolean> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    const { bavail, bsize } = await statfs(directory);
    return bavail * bsize >= BROWSER_BYTES;
  } catch (error) {
    return !isOutOfSpace(error);
  }
}

/** Returns whether the browser's files fit into a file system that is certainly in memory. */
export async function hasRoomInMemory(browser: string): Promise<boolean> {
  const directory = snapDirectory(browser) ?? '/dev/shm';
  const { type, bavail, bsize } = await statfs(directory).catch(() => ({ type: 0, bavail: 0, bsize: 0 }));
  return type === TMPFS && bavail * bsize >= BROWSER_BYTES;
}
