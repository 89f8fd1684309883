import type { Task } from '../../workspace/task.ts';
import { setPendingCreatesOwner } from './pending-creates.ts';

/** Pending events belong to the sync user who created them. */
export const pendingCreatesOwner: Task = {
  reason: ({ get, view }) => (get().starting || !window.velmora ? undefined : [view().syncOwner]),
  run: ({ view }) => setPendingCreatesOwner(view().syncOwner),
};
