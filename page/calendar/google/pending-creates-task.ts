import type { Task } from '../../workspace/task.ts';
import { setPendingCreatesOwner } from './pending-creates.ts';

/** Events on their way to Google belong to the sync user who sent them. */
export const pendingCreatesOwner: Task = {
  reason: ({ get, view }) => (get().starting || !window.velmora ? undefined : [view().syncOwner]),
  run: ({ view }) => setPendingCreatesOwner(view().syncOwner),
};
