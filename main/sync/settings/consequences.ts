import { hash } from 'node:crypto';
import { type AccountGroup, withValidParents } from '../../../shared/accounts/account-group.ts';
import { type SavedSearch, withOwnNames } from '../../../shared/search/saved-search.ts';
import type { Differences } from './compare.ts';
import type { Both } from './meeting.ts';
import { sectionOf } from './synced-settings.ts';
import { addressOf, type Change, isOrder, isUnder, stepsOf, UNREAD, type Values } from './values.ts';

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

/** Adds to single changes what must change with them. `after` has the values of both sides once they are made. */
export function withConsequences({ pull, push, open }: Differences, before: Both, after: Both): Differences {
  const here = withoutChosen(pull, before.own, after.own);
  const there = withoutChosen(push, before.theirs, after.theirs);
  const valuesAfter = (section: string) => {
    const isInside = ([address]: Change) => sectionOf(address) === section && !isOrder(address);
    if (![...pull, ...push].some(isInside)) return [];
    // Theirs come first, so that they keep their names.
    const all = new Map([...before.theirs, ...after.own]);
    return [...all].filter((change) => isInside(change) && after.own.has(change[0]) && change[1] !== UNREAD);
  };
  const more = [
    ...withNumbers(valuesAfter('savedSearches')),
    ...withoutCircles(valuesAfter('accountGroups')),
  ];
  return {
    pull: [...new Map([...there.returning, ...here.others, ...more])],
    push: [...new Map([...here.returning, ...there.others, ...more])],
    open,
  };
}

/** A signature that the other side has deleted is still here if it is chosen for a mailbox or group. So it returns there. */
function withoutChosen(changes: readonly Change[], before: Values, after: Values) {
  const isChosen = ([address, value]: Change) =>
    value === undefined &&
    address.startsWith('mailSignatures\ntemplates\n') &&
    after.has(addressOf([address, 'name']));
  const chosen = changes.filter(isChosen).map(([address]) => address);
  return {
    others: changes.filter((change) => !isChosen(change)),
    returning: [...before].filter(([address]) => chosen.some((entry) => isUnder(entry, address))),
  };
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
