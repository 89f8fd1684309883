import { parentPort, workerData } from 'node:worker_threads';
import { type ArchiveIndex, type ArchiveIndexOptions, createArchiveIndex } from './archive-index.ts';
import { type IndexCall, type IndexReply, packFailure } from './index-messages.ts';

// The database answers synchronously and its commits wait for the disk: here they keep nobody else waiting.
let index: ArchiveIndex | undefined;

parentPort?.on('message', ({ id, name, args }: IndexCall) => {
  parentPort?.postMessage(answer(id, name, args));
});

function answer(id: number, name: IndexCall['name'], args: unknown[]): IndexReply {
  try {
    index ??= createArchiveIndex(workerData as ArchiveIndexOptions);
    const operation = index[name] as (...args: unknown[]) => unknown;
    return { id, value: operation(...args) };
  } catch (error) {
    return { id, failure: packFailure(error) };
  }
}
