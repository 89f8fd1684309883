import { workerData } from 'node:worker_threads';
import { serveThread } from '../threads/serve-thread.ts';
import { type ArchiveIndexOptions, createArchiveIndex } from './archive-index.ts';

// The database answers synchronously and its commits wait for the disk: here they keep nobody else waiting.
serveThread(() => createArchiveIndex(workerData as ArchiveIndexOptions));
