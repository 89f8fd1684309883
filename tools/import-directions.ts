import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, normalize, relative } from 'node:path';

/**
 * The folders of each half, from the bottom to the top. A file imports from its own folder and the folders listed before it;
 * files directly in `main/` and `page/` are above all folders.
 */
const LAYERS: Record<string, readonly string[]> = {
  main: [
    'kit',
    'shell',
    'bridge',
    'window',
    'profile',
    'settings',
    'accounts',
    'mail',
    'changes',
    'archive',
    'mailbox',
    'rules',
    'sync',
    'compose',
    'contacts',
    'connected',
    'gmail',
    'calendar',
    'search',
    'notices',
    'reminders',
    'translation',
    'update',
  ],
  page: [
    'kit',
    'model',
    'workspace',
    'demo',
    'emoji',
    'accounts',
    'search',
    'folders',
    'messages',
    'attachments',
    'contacts',
    'notices',
    'rules',
    'reminders',
    'translation',
    'calendar',
    'sync',
    'archive',
    'compose',
    'reading',
    'update',
    'settings',
    'app',
    'testing',
  ],
};
/** The other top folders from which each half may import. Neither may import from the other half, not even types. */
const HALVES: Record<string, readonly string[]> = {
  main: ['shared', 'server'],
  page: ['shared'],
  shared: [],
  server: ['shared'],
};

const ROOT = join(import.meta.dirname, '..');
const IMPORT = /^(?:import|export)\s[^'";]*?from\s+'(\.[^']+)'|^import\s+'(\.[^']+)'/gm;

const problems = Object.keys(HALVES)
  .flatMap((half) =>
    readdirSync(join(ROOT, half), { recursive: true, encoding: 'utf8' }).map((file) => join(half, file)),
  )
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file))
  .flatMap((file) => importsOf(file).map((found) => problemOf(file, found)))
  .filter((problem) => problem !== undefined);
for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exit(1);

function importsOf(file: string): string[] {
  return [...readFileSync(join(ROOT, file), 'utf8').matchAll(IMPORT)].map(([, from, effect]) =>
    relative(ROOT, normalize(join(ROOT, dirname(file), from ?? effect ?? ''))),
  );
}

function problemOf(file: string, path: string): string | undefined {
  const [half = '', folder = ''] = placeOf(file);
  const [otherHalf = '', otherFolder = ''] = placeOf(path);
  if (half !== otherHalf) {
    return HALVES[half]?.includes(otherHalf) ? undefined : `${file} must not know ${otherHalf}/: ${path}`;
  }
  const order = LAYERS[half];
  if (!order || folder === otherFolder) return undefined;
  const unknown = [folder, otherFolder].find((name) => name !== '' && !order.includes(name));
  if (unknown) return `${half}/${unknown} has no place in the order of tools/import-directions.ts`;
  const isDownwards =
    folder === '' || (otherFolder !== '' && order.indexOf(otherFolder) < order.indexOf(folder));
  return isDownwards ? undefined : `${file} imports upwards: ${path}`;
}

/** Returns the half and the folder of a file; the folder is empty for a file directly in its half. */
function placeOf(path: string): string[] {
  const [half = '', ...rest] = path.split('/');
  return [half, rest.length > 1 ? (rest[0] ?? '') : ''];
}
