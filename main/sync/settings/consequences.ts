import type { Both, Differences, Terms } from './compare.ts';
import { ALL, ALL_SETTINGS, sectionOf, settingAt } from './synced-settings.ts';
import {
  type Address,
  type Change,
  entryAround,
  isOrder,
  isUnder,
  stepsOf,
  UNREAD,
  type Values,
} from './values.ts';
import { mailboxOf } from './ways.ts';

/** Where theirs wins at the first meeting, some settings keep our value in another place. */
export function withDisplaced({ pull, push, open }: Differences, own: Values): Differences {
  const displaced = pull.flatMap(
    ([address]) => settingAt(address)?.displaced?.([address, own.get(address)]) ?? [],
  );
  return { pull: [...pull, ...displaced], push: [...push, ...displaced], open };
}

/** Adds to single changes what must change with them. `readOwn` returns our values of a setting once they are made. */
export function withConsequences(
  { pull, push, open }: Differences,
  theirs: Values,
  readOwn: (name: string) => Values,
): Differences {
  const more = ALL_SETTINGS.flatMap(({ name, together }) => {
    const isInside = ([address]: Change) => sectionOf(address) === name && !isOrder(address);
    if (!together || ![...pull, ...push].some(isInside)) return [];
    const own = readOwn(name);
    // Theirs come first, so that they keep their names.
    const all = [...new Map([...theirs, ...own])];
    return together(all.filter((change) => isInside(change) && own.has(change[0]) && change[1] !== UNREAD));
  });
  const withMore = (changes: readonly Change[]) => [...new Map([...changes, ...more])];
  return { pull: withMore(pull), push: withMore(push), open };
}

/** An entry that others have deleted, such as a group or signature, stays for the mailboxes that don't travel. */
export function withoutUsed([address, value]: Change, all: Values, travelling: Values): Change[] {
  if (value !== undefined || entryAround(ALL, address)?.entry !== address) return [[address, value]];
  const staying = [...all].filter(([one]) => !travelling.has(one));
  const id = stepsOf(address).at(-1);
  if (staying.some(([, chosen]) => chosen === id)) return [];
  if (!staying.some(([one]) => isUnder(address, one))) return [[address, value]];
  const parts = [...travelling.keys()].filter((one) => isUnder(address, one) && mailboxOf(one));
  return parts.map((one) => [one, undefined]);
}

/**
 * The document can have a group, and the server copy the group's mailboxes. The copy is then given the name as well, because
 * another computer may read it first.
 */
export function withHeads(push: readonly Change[], own: Values, theirs: Values): Change[] {
  const heads = push.flatMap(([address, value]): Change[] => {
    const head = value === undefined ? undefined : entryAround(ALL, address)?.head;
    return head && own.has(head) && !theirs.has(head) ? [[head, own.get(head)]] : [];
  });
  return [...new Map(heads), ...push];
}

/** Leaves out the changes of full lists, or replaces the list of one side by that of the other if the user wants it. */
export function withoutFull(
  { pull, push, open }: Differences,
  full: readonly Address[],
  { own, theirs }: Both,
  chosen: Terms['chosen'],
): Differences {
  const isFull = (address: Address) => full.some((list) => isUnder(list, address));
  const others = ([address]: Change) => !isFull(address);
  const found = { pull: pull.filter(others), push: push.filter(others) };
  if (!chosen) return { ...found, open: [...open.filter((address) => !isFull(address)), ...full] };
  const [wanted, given] = chosen === 'own' ? [own, theirs] : [theirs, own];
  const inFull = (side: Values) =>
    [...side].filter(([address, value]) => isFull(address) && value !== UNREAD);
  const gone = inFull(given).flatMap(([address]) => {
    if (wanted.has(address)) return [];
    const { entry, head } = entryAround(ALL, address) ?? { entry: address, head: address };
    return [wanted.has(head) ? address : entry];
  });
  const replaced = [...[...new Set(gone)].map((place): Change => [place, undefined]), ...inFull(wanted)];
  return chosen === 'own'
    ? { ...found, push: [...found.push, ...replaced], open }
    : { ...found, pull: [...found.pull, ...replaced], open };
}
