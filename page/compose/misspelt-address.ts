import { isMailAddress, tidyAddresses } from '../../shared/mail/mail-address.ts';
import type { ComposeDraftState } from './compose-draft.ts';

const FIELDS = ['to', 'cc', 'bcc'] as const;

type MisspeltAddress = { field: (typeof FIELDS)[number]; start: number; end: number };

/** Returns where the first text stands that isn't an address. An empty one is selected with the comma before it. */
export function misspeltAddress(draft: ComposeDraftState): MisspeltAddress | undefined {
  for (const field of FIELDS) {
    const list = draft[field].replace(/;\s*$/, '');
    let start = 0;
    for (const entry of list.trim() === '' ? [] : list.split(/[,;]/)) {
      const end = start + entry.length;
      const address = tidyAddresses(entry).trim();
      if (address === '') return { field, start: Math.max(0, start - 1), end };
      const blanks = entry.length - entry.trimStart().length;
      if (!isMailAddress(address))
        return { field, start: start + blanks, end: start + entry.trimEnd().length };
      start = end + 1;
    }
  }
  return undefined;
}
