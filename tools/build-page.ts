import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');
const SOURCES = ['page', 'shared', 'package-lock.json', 'vite.config.ts'];

/** Builds the page when any of its sources is newer than the last build. */
export async function buildPageIfOlder(): Promise<void> {
  const built = changedAt(join(ROOT, 'dist/page/index.html'));
  if (built > Math.max(...SOURCES.map((path) => newestChange(join(ROOT, path))))) return;
  console.log('Building the page...');
  const { build } = await import('vite');
  // A test runner sets it to "test", and the page would get React's slow build for developers.
  const environment = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  try {
    await build({ root: join(ROOT, 'page'), configFile: join(ROOT, 'vite.config.ts'), logLevel: 'warn' });
  } finally {
    if (environment === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = environment;
  }
}

/**
 * A removed file shows in the time of its directory. Nothing else runs yet, and asked one after the other so many small
 * questions take less time than all at once.
 */
function newestChange(path: string): number {
  const isDirectory = statSync(path).isDirectory();
  const entries = isDirectory ? readdirSync(path, { recursive: true, encoding: 'utf8' }) : [];
  return Math.max(...['', ...entries].map((entry) => changedAt(join(path, entry))));
}

/** Zero for what is not there. */
function changedAt(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** Serves the page from its sources, and gives the address. */
export async function servePage(): Promise<string> {
  const { createServer } = await import('vite');
  const server = await createServer({ configFile: join(ROOT, 'vite.config.ts') });
  await server.listen();
  return 'http://127.0.0.1:5173/';
}
