/*
 * Builds the index of an archive by merging groups of operations into one flat object. All groups
 * work on the same `IndexDatabase`, so they share its connection and keys, and `close` ends it for
 * all of them.
 */
import { folderOperations } from './folder-records.ts';
import { IndexDatabase } from './index-database.ts';
import { keyOperations } from './key-rows.ts';
import { letterCopyOperations } from './letter-copies.ts';
import { letterWordOperations } from './letter-words.ts';
import { linkedMessageOperations } from './linked-messages.ts';
import { messageReadingOperations } from './message-reading.ts';
import { messageWriteOperations } from './message-writes.ts';
import { removalOperations } from './removals.ts';
import { scanOperations } from './scans.ts';
import { storageUsageOperations } from './storage-usage.ts';
import { threadCountOperations } from './thread-counts.ts';
import { threadLinkOperations } from './thread-links.ts';

export type ArchiveIndexOptions = { path: string; isDateOrdered: boolean };
/**
 * Derived from the returned object, so an operation added to a group appears in the type by
 * itself.
 */
export type ArchiveIndex = ReturnType<typeof createArchiveIndex>;

/** Holds everything of an archive except the message files. It runs in its own thread, one operation at a time. */
export function createArchiveIndex({ path, isDateOrdered }: ArchiveIndexOptions) {
  const index = new IndexDatabase(path, isDateOrdered);
  // Operation names must be unique across the groups: where two groups use the same name, the
  // later one silently replaces the earlier.
  return {
    ...keyOperations(index),
    ...folderOperations(index),
    ...messageWriteOperations(index),
    ...messageReadingOperations(index),
    ...scanOperations(index),
    ...removalOperations(index),
    ...storageUsageOperations(index),
    ...threadLinkOperations(index),
    ...threadCountOperations(index),
    ...linkedMessageOperations(index),
    ...letterCopyOperations(index),
    ...letterWordOperations(index),
    close: () => index.close(),
  };
}
