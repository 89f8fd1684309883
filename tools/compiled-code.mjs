import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Loaded before a program, it keeps what Node compiles from one start to the next. Plain JavaScript: for the first
 * TypeScript file that it has to translate, Node loads a translator that takes as long as half the program. The
 * files lie beside the packages, where no other user can write.
 */
enableCompileCache(join(import.meta.dirname, '../node_modules/.cache/velmora'));

// Meant for this process alone, which has read them by now, and not for the programs that it starts.
delete process.env.MALLOC_ARENA_MAX;
delete process.env.MALLOC_TRIM_THRESHOLD_;
