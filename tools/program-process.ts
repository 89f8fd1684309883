import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** With Node's defaults the program would take twice as much memory while archiving, and keep much of it. */
export const PROGRAM_OPTIONS = [
  // Collects short-lived objects early, with a single helper thread.
  '--max-semi-space-size=2',
  '--max-old-space-size=2000',
  '--v8-pool-size=1',
  // Through an inspector, which a signal would open, any program here could read the passwords.
  '--disable-sigusr1',
  // Companies that sign their own mail servers have their certificate only in the system's store.
  '--use-system-ca',
  '--import',
  // As an address, because Node would take a percent sign in a path for the beginning of an encoded letter.
  pathToFileURL(join(import.meta.dirname, 'compiled-code.mjs')).href,
];

export const PROGRAM_ENVIRONMENT = {
  // Makes the system's allocator return freed memory instead of keeping a reserve for each thread.
  MALLOC_ARENA_MAX: '2',
  MALLOC_TRIM_THRESHOLD_: '131072',
  // The user's options for other programs could open an inspector, or contradict those above, which ends Node.
  NODE_OPTIONS: '',
};
