import { hash } from 'node:crypto';
import { type AccountGroup, withValidParents } from '../../../shared/accounts/account-group.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { type SavedSearch, withOwnNames } from '../../../shared/search/saved-search.ts';
import type { Differences, Terms } from './compare.ts';
import type { Both } from './meeting.ts';
import { valuesIn, withChanges } from './stored-settings.ts';
import { sectionOf } from './synced-settings.ts';
import { addressOf, type Change, isOrder, isUnder, stepsOf, UNREAD, type Values } from './values.ts';

/** Adds to single changes what must change with them. */
export function withConsequences(
  found: Differences,
  { own, theirs }: Both,
  sides: Record<keyof Both, JsonRecord>,
  { isFirst }: Terms,
): Differences {
  const { pull, push, open } = withChosen(found, { own, theirs }, sides);
  const displaced = isFirst ? pull.flatMap(([address]) => asTemplate(address, own.get(address))) : [];
  const valuesAfter = (section: string) => {
    const isInside = ([address]: Change) => sectionOf(address) === section && !isOrder(address);
    const changes = [...pull, ...push].filter(isInside);
    const gone = changes.flatMap(([address, value]) => (value === undefined ? [address] : []));
    const all = changes.length > 0 ? [...theirs, ...push, ...own, ...pull].filter(isInside) : [];
    return [...new Map(all)].filter(
      ([address, value]) =>
        value !== undefined && value !== UNREAD && !gone.some((entry) => isUnder(entry, address)),
    );
  };
  const more = [
    ...displaced,
    ...withNumbers(valuesAfter('savedSearches')),
    ...withoutCircles(valuesAfter('accountGroups')),
  ];
  return { pull: [...new Map([...pull, ...more])], push: [...new Map([...push, ...more])], open };
}

/** A mailbox has only one plain signature, so the one that gives way at the first meeting becomes a letter template. */
function asTemplate(address: string, text: unknown): Change[] {
  const [section = '', mailbox = '', field] = stepsOf(address);
  if (section !== 'composePreferences' || field !== 'signature' || typeof text !== 'string') return [];
  // A fixed id keeps a repeated attempt from adding the template twice.
  const id = hash('sha256', text).slice(0, 32);
  return [[addressOf([section, mailbox, 'templates', id]), { id, name: 'Подпись', subject: '', text }]];
}

/** A signature that one side has deleted returns if the other has chosen it for a mailbox or group. */
function withChosen(
  { pull, push, open }: Differences,
  { own, theirs }: Both,
  sides: Record<keyof Both, JsonRecord>,
): Differences {
  const settle = (changes: Change[], values: Values, side: JsonRecord) => {
    const removed = changes.flatMap(([address, value]) =>
      value === undefined && address.startsWith('mailSignatures\ntemplates\n') ? [address] : [],
    );
    if (removed.length === 0) return { kept: changes, restored: [] };
    // What is still chosen there can't be removed.
    const after = valuesIn(withChanges(side, changes));
    const chosen = removed.filter((entry) => after.has(`${entry}\nname`));
    return {
      kept: changes.filter(([address]) => !chosen.includes(address)),
      restored: [...values].filter(([address]) => chosen.some((entry) => isUnder(entry, address))),
    };
  };
  const [here, there] = [settle(pull, own, sides.own), settle(push, theirs, sides.theirs)];
  return { pull: [...there.restored, ...here.kept], push: [...here.restored, ...there.kept], open };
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
