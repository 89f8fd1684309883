import type { Badge } from './badge.ts';

/** A named group of accounts; groups nest through `parentId`. */
export type AccountGroup = Badge & {
  id: string;
  name: string;
  parentId: string | null;
  accountIds: string[];
};
