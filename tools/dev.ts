import { join } from 'node:path';
import { createServer } from 'vite';

/** The program with a page that follows every change of its sources. */
const server = await createServer({ configFile: join(import.meta.dirname, '../vite.config.ts') });
await server.listen();
process.env.VELMORA_DEV_URL = 'http://127.0.0.1:5173/';
await import('../main/main.ts');
