import { join } from 'node:path';

/**
 * How the program's process runs. By itself it would hold twice as much memory while mail is archived, and keep much of
 * that for good.
 */
export const PROGRAM_OPTIONS = [
  // Short-lived objects are cleared away early, and by one helping thread.
  '--max-semi-space-size=2',
  '--max-old-space-size=2000',
  '--v8-pool-size=1',
  // Through an inspector any program on this computer could read the passwords. NODE_OPTIONS or a signal would open one.
  '--no-inspect',
  '--no-inspect-brk',
  '--no-inspect-wait',
  '--disable-sigusr1',
  '--import',
  join(import.meta.dirname, 'compiled-code.mjs'),
];

/** The system's memory allocator gives back what was freed, and doesn't keep a stock for each thread. */
export const PROGRAM_ENVIRONMENT = { MALLOC_ARENA_MAX: '2', MALLOC_TRIM_THRESHOLD_: '131072' };
