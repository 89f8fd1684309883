import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Loaded before a program, it keeps what Node compiles from one start to the next. Plain JavaScript: for the first
 * TypeScript file that it has to translate, Node loads a translator that takes as long as half the program. The
 * files lie beside the packages, where no other user can write.
 */
enableCompileCache(join(import.meta.dirname, '../node_modules/.cache/velmora'));
