import { serveThread } from '../threads/serve-thread.ts';
import { type ArchiveIndex, type ArchiveIndexOptions, createArchiveIndex } from './archive-index.ts';

export type IndexThread = {
  /** Runs one operation of the index with this id. The first call opens the index, `close` closes it. */
  call(id: number, options: ArchiveIndexOptions, name: keyof ArchiveIndex, ...args: unknown[]): unknown;
};

const indexes = new Map<number, ArchiveIndex>();

const call: IndexThread['call'] = (id, options, name, ...args) => {
  const index = indexes.get(id) ?? createArchiveIndex(options);
  if (name === 'close') indexes.delete(id);
  else indexes.set(id, index);
  return (index[name] as (...args: unknown[]) => unknown)(...args);
};

// The database is synchronous and its commits wait for the disk. In this thread they block nothing else.
serveThread(() => ({ call }));
