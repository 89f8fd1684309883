import { hash } from 'node:crypto';
import { type AccountGroup, withValidParents } from '../../../shared/accounts/account-group.ts';
import { type SavedSearch, withOwnNames } from '../../../shared/search/saved-search.ts';
import type { Differences } from './compare.ts';
import type { Both } from './meeting.ts';
import { sectionOf } from './synced-settings.ts';
import { addressOf, type Change, isOrder, stepsOf, UNREAD, type Values } from './values.ts';

/** A mailbox has only one plain signature, so the one that gives way at the first meeting becomes a letter template. */
export function withDisplaced({ pull, push, open }: Differences, own: Values): Differences {
  const displaced = pull.flatMap(([address]): Change[] => {
    const [section = '', mailbox = '', field] = stepsOf(address);
    const text = own.get(address);
    if (section !== 'composePreferences' || field !== 'signature' || typeof text !== 'string') return [];
    // A fixed id keeps a repeated attempt from adding the template twice.
    const id = hash('sha256', text).slice(0, 32);
    return [[addressOf([section, mailbox, 'templates', id]), { id, name: 'Подпись', subject: '', text }]];
  });
  return { pull: [...pull, ...displaced], push: [...push, ...displaced], open };
}

/** Adds to single changes what must change with them. `own` are our values once they are made. */
export function withConsequences({ pull, push, open }: Differences, { own, theirs }: Both): Differences {
  const valuesAfter = (section: string) => {
    const isInside = ([address]: Change) => sectionOf(address) === section && !isOrder(address);
    if (![...pull, ...push].some(isInside)) return [];
    // Theirs come first, so that they keep their names.
    const all = new Map([...theirs, ...own]);
    return [...all].filter((change) => isInside(change) && own.has(change[0]) && change[1] !== UNREAD);
  };
  const more = [
    ...withNumbers(valuesAfter('savedSearches')),
    ...withoutCircles(valuesAfter('accountGroups')),
  ];
  const withMore = (changes: readonly Change[]) => [...new Map([...changes, ...more])];
  return { pull: withMore(pull), push: withMore(push), open };
}

/** Different searches with one name get a number. */
function withNumbers(values: readonly Change[]): Change[] {
  const searches = values.map(([, search]) => search as SavedSearch);
  const names = new Map(searches.map(({ id, name }) => [id, name]));
  return withOwnNames(searches)
    .filter(({ id, name }) => names.get(id) !== name)
    .map((search): Change => [addressOf(['savedSearches', search.id]), search]);
}

/** Groups that two computers have put inside each other are separated, everywhere in the same way. */
function withoutCircles(values: readonly Change[]): Change[] {
  const groups = values.flatMap(([address, parentId]) => {
    const [, id = '', field] = stepsOf(address);
    return field === 'parentId' ? [{ id, parentId } as AccountGroup] : [];
  });
  const inOrder = groups.sort((one, other) => (one.id < other.id ? -1 : 1));
  return withValidParents(inOrder, () => true)
    .filter(({ parentId }) => parentId === null)
    .map(({ id }): Change => [addressOf(['accountGroups', id, 'parentId']), undefined]);
}
