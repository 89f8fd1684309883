import { operation } from '../bridge/operation.ts';
import type { SavedSearch, SearchCriteria } from './saved-search.ts';

/** Both operations return the whole new list. */
export const searchOperations = {
  saveMailSearch: operation<{ name: string; criteria: SearchCriteria }, SavedSearch[]>(),
  removeMailSearch: operation<string, SavedSearch[]>(),
};
