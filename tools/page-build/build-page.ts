import { join } from 'node:path';
import { lastChange } from '../last-change.ts';

const ROOT = join(import.meta.dirname, '../..');
const SOURCES = ['page', 'shared', 'tools/page-build', 'package-lock.json', 'vite.config.ts'];

/** Builds the page if any of its sources is newer than the last build. */
export async function buildPageIfOlder(): Promise<void> {
  if (lastChange('dist/page/index.html') > lastChange(...SOURCES)) return;
  console.log('Building the page...');
  const { build } = await import('vite');
  // Test runners set this to "test", which would put React's slow development build into the page.
  const environment = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  try {
    await build({ root: join(ROOT, 'page'), configFile: join(ROOT, 'vite.config.ts'), logLevel: 'warn' });
  } finally {
    if (environment === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = environment;
  }
}

/** Serves the page from its sources and returns the address. */
export async function servePage(): Promise<string> {
  const { createServer } = await import('vite');
  const server = await createServer({ configFile: join(ROOT, 'vite.config.ts') });
  await server.listen();
  return 'http://127.0.0.1:5173/';
}
