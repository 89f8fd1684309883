/*
 * Commits the trimmed global query after a delay of 350 ms, while the view reports typing.
 */
import { after, type Task } from '../workspace/task.ts';

const SEARCH_COMMIT_MS = 350;

export const searchCommit: Task = {
  reason({ get, view }) {
    const query = get().globalSearch?.query.trim();
    return query && view().searchTyping ? [query] : undefined;
  },
  run: ({ search }, signal) => after(SEARCH_COMMIT_MS, search.commitSearch, signal),
};
