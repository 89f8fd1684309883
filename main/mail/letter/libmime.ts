import { createRequire } from 'node:module';
import type { default as Libmime } from 'libmime';

/** Loaded as the splitter of letters loads it. An import would bring the same again into the memory of each thread. */
export const libmime: typeof Libmime = createRequire(import.meta.url)('libmime');
