import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');
const SOURCES = ['page', 'shared', 'package-lock.json', 'vite.config.ts'];

/** Builds the page when any of its sources is newer than the last build. */
export async function buildPageIfOlder(): Promise<void> {
  const built = await changedAt(join(ROOT, 'dist/page/index.html')).catch(() => 0);
  const changed = await Promise.all(SOURCES.map((path) => newestChange(join(ROOT, path))));
  if (built > Math.max(...changed)) return;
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

/** A removed file shows in the time of its directory. */
async function newestChange(path: string): Promise<number> {
  const entries = await readdir(path, { recursive: true }).catch(() => []);
  const times = await Promise.all(['', ...entries].map((entry) => changedAt(join(path, entry))));
  return Math.max(...times);
}

async function changedAt(path: string): Promise<number> {
  return (await stat(path)).mtimeMs;
}
