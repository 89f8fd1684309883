import { join } from 'node:path';

/**
 * How Node runs the program, the same as in `npm start`: with what was compiled before, and with limits that make it
 * tidy its memory early. By itself it lets 200 MB of rubbish lie about while mail is archived.
 */
export const programArguments = (script: string): string[] => [
  '--max-semi-space-size=2',
  '--max-old-space-size=2000',
  '--import',
  join(import.meta.dirname, 'compiled-code.mjs'),
  join(import.meta.dirname, script),
];
