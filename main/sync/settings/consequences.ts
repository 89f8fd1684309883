import { hash } from 'node:crypto';
import { type AccountGroup, withValidParents } from '../../../shared/accounts/account-group.ts';
import { type SavedSearch, withOwnNames } from '../../../shared/search/saved-search.ts';
import type { Differences, Terms } from './compare.ts';
import { addressOf, type Change, isUnder, stepsOf, UNREAD, type Values } from './values.ts';

/** Adds to single changes what must change with them. */
export function withConsequences(
  found: Differences,
  own: Values,
  theirs: Values,
  { isFirst }: Terms,
): Differences {
  const { pull, push, open } = withChosen(found, own, theirs);
  const displaced = isFirst ? pull.flatMap(([address]) => asTemplate(address, own.get(address))) : [];
  const more = [
    ...displaced,
    ...soundPlaces(new Map([...theirs, ...push, ...own, ...pull]), [...pull, ...push]),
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
function withChosen({ pull, push, open }: Differences, own: Values, theirs: Values): Differences {
  const settle = (changes: readonly Change[], side: Values) => {
    const after = [...new Map([...side, ...changes])];
    const chosen = new Set(
      after.flatMap(([at, id]) =>
        /^mailSignatures\n(accounts\n.*\ntemplateId$|groups\n)/.test(at) ? [id] : [],
      ),
    );
    const isWanted = ([address, value]: Change) =>
      value === undefined && chosen.has(stepsOf(address)[2] ?? '');
    const returning = changes.filter(isWanted).map(([entry]) => entry);
    return {
      kept: changes.filter((change) => !isWanted(change)),
      restored: [...side].filter(([address]) => returning.some((entry) => isUnder(entry, address))),
    };
  };
  const [here, there] = [settle(pull, own), settle(push, theirs)];
  return { pull: [...there.restored, ...here.kept], push: [...here.restored, ...there.kept], open };
}

/** Different searches with one name get a number, and groups that contain each other are separated. */
function soundPlaces(merged: Map<string, unknown>, changes: readonly Change[]): Change[] {
  for (const [address, value] of changes) if (value === undefined) merged.delete(address);
  const searches: SavedSearch[] = [];
  const groups: AccountGroup[] = [];
  for (const [address, value] of merged) {
    const [section, id, field] = stepsOf(address);
    if (!id || value === undefined || value === UNREAD) continue;
    if (section === 'savedSearches') searches.push(value as SavedSearch);
    if (section === 'accountGroups' && field === 'parentId')
      groups.push({ id, parentId: value } as AccountGroup);
  }
  const isRenamed = ({ id, name }: SavedSearch) => searches.some((one) => one.id === id && one.name !== name);
  const inOrder = groups.sort((one, other) => (one.id < other.id ? -1 : 1));
  return [
    ...withOwnNames(searches)
      .filter(isRenamed)
      .map((search): Change => [addressOf(['savedSearches', search.id]), search]),
    ...withValidParents(inOrder, () => true)
      .filter(({ parentId }) => parentId === null)
      .map(({ id }): Change => [addressOf(['accountGroups', id, 'parentId']), undefined]),
  ];
}
