import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Loaded before a program, this keeps Node's compiled code from one start to the next. It is plain JavaScript,
 * because Node needs half as long as the program's whole start to load its TypeScript translator. The cache lies
 * beside the packages, where no other user can write.
 */
enableCompileCache(join(import.meta.dirname, '../node_modules/.cache/velmora'));

// These settings are only for this process, which has read them by now, not for the programs that it starts.
delete process.env.MALLOC_ARENA_MAX;
delete process.env.MALLOC_TRIM_THRESHOLD_;
