import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { lastChange } from './last-change.ts';

const COMPILED = join(import.meta.dirname, '../dist');
const SOURCES = ['main', 'shared', 'tools', 'tests', 'package-lock.json'];

/**
 * Returns the compiled form of a program's script and compiles it again if any source has changed. A few files start
 * faster and take less memory than the 600 sources.
 */
export async function compiledProgram(script: string): Promise<string> {
  const name = basename(script, '.ts');
  const version = `${name}-${Math.ceil(lastChange(...SOURCES))}`;
  const directory = join(COMPILED, version);
  if (!existsSync(directory)) {
    const { compileProgram } = await import('./build-program.ts');
    const unfinished = join(COMPILED, `unfinished-${randomUUID()}-${name}`);
    await compileProgram(script, unfinished);
    try {
      renameSync(unfinished, directory);
    } catch {
      // Another start has finished the same build first.
      rmSync(unfinished, { recursive: true });
    }
    removeOlder(name, version);
  }
  return join(directory, `${name}.js`);
}

/** Keeps the previous version, because a running program may still load files from it. */
function removeOlder(name: string, version: string): void {
  const isOlder = (entry: string) => /^\d+$/.test(entry.slice(name.length + 1)) && entry < version;
  const older = readdirSync(COMPILED).filter((entry) => entry.startsWith(`${name}-`) && isOlder(entry));
  for (const entry of older.sort().slice(0, -1))
    rmSync(join(COMPILED, entry), { recursive: true, force: true });
}
