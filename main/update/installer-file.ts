import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { mkdtemp, open, readdir, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { UserError } from '../../shared/user-error.ts';
import { whileHeld } from '../kit/files/held-files.ts';
import type { UpdateManifest } from './update-feed.ts';

const DIRECTORY_PREFIX = 'velmora-update-';
/** No installation takes this long, so older directories are abandoned. */
const ABANDONED_AFTER_MS = 60 * 60_000;

/** Creates a private directory for one installer. */
export async function createInstallerDirectory(temporaryDirectory: string) {
  const directory = await mkdtemp(join(temporaryDirectory, DIRECTORY_PREFIX));
  return {
    file: (version: string) => join(directory, `Velmora-Mail-${version}-setup-x64.exe`),
    remove: () => removeDirectory(directory),
  };
}

/** Removes installers that have finished and those of killed programs. */
export async function removeAbandonedInstallers(temporaryDirectory: string): Promise<void> {
  const names = await readdir(temporaryDirectory).catch(() => []);
  for (const name of names.filter((found) => found.startsWith(DIRECTORY_PREFIX))) {
    const directory = join(temporaryDirectory, name);
    // A program with another profile may still be downloading its own installer.
    const changed = await stat(directory).catch(() => undefined);
    if (changed && Date.now() - changed.mtimeMs > ABANDONED_AFTER_MS) await removeDirectory(directory);
  }
}

/** A running installer can't be removed; the next start tries again. */
async function removeDirectory(directory: string): Promise<void> {
  await rm(directory, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
}

/** Writes the installer while it arrives, up to the announced size. */
export async function writeInstaller(
  path: string,
  content: AsyncIterable<Uint8Array>,
  { size, sha256 }: UpdateManifest,
): Promise<void> {
  const file = await open(path, 'wx', 0o700);
  const hash = createHash('sha256');
  let written = 0;
  try {
    for await (const chunk of content) {
      written += chunk.length;
      if (written > size) throw new UserError('Размер установщика не совпадает с объявленным.');
      hash.update(chunk);
      await file.writeFile(chunk);
    }
  } finally {
    await file.close();
  }
  if (written !== size || hash.digest('hex') !== sha256) throw changedInstaller();
}

/** Rejects if the file differs from the announced one or was removed, for example by a virus scanner. */
export async function checkInstaller(path: string, { sha256 }: UpdateManifest): Promise<void> {
  const hash = createHash('sha256');
  try {
    await pipeline(createReadStream(path), hash);
  } catch (cause) {
    throw changedInstaller(cause);
  }
  if (hash.digest('hex') !== sha256) throw changedInstaller();
}

function changedInstaller(cause?: unknown) {
  return new UserError('Контрольная сумма или размер установщика не совпадают.', { cause });
}

/** Resolves when the installer runs and no longer needs this program. */
export async function startInstaller(path: string): Promise<void> {
  try {
    await whileHeld(async () => {
      const installer = spawn(path, { cwd: dirname(path), detached: true, stdio: 'ignore' });
      await once(installer, 'spawn');
      installer.unref();
    });
  } catch (cause) {
    throw new UserError('Не удалось запустить установщик обновления.', { cause });
  }
}
