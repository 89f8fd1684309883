import { createRequire } from 'node:module';
import type { default as Libmime } from 'libmime';

/** Uses the instance that the splitter loads. An import would load a second copy into every thread. */
export const libmime: typeof Libmime = createRequire(import.meta.url)('libmime');
