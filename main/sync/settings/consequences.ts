import type { Both, Differences, Terms } from './compare.ts';
import { ALL, ALL_SETTINGS, sectionOf, settingAt } from './synced-settings.ts';
import {
  type Address,
  addressOf,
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

/** A group or signature that others have deleted stays for the mailboxes that don't travel. */
export function withoutUsed([address, value]: Change, all: Values, met: Values): Change[] {
  const [section, part, id] = stepsOf(address);
  if (value !== undefined) return [[address, value]];
  if (section === 'mailSignatures' && part === 'templates') {
    const isUsed = [...all].some(([choice, chosen]) => chosen === id && !met.has(choice));
    return isUsed ? [] : [[address, value]];
  }
  const parts = section === 'accountGroups' ? [...all.keys()].filter((one) => isUnder(address, one)) : [];
  if (parts.every((one) => met.has(one))) return [[address, value]];
  return parts.filter((one) => met.has(one) && mailboxOf(one)).map((one) => [one, undefined]);
}

/** A signature that others have deleted returns when it is chosen here for a mailbox or group that travels. */
export function withChosen({ pull, push }: Differences, { own, theirs }: Both): Change[] {
  const chosen = push.flatMap(([address, id]) => {
    const [section = '', part, , field] = stepsOf(address);
    const isChoice = section === 'mailSignatures' && (part === 'groups' || field === 'templateId');
    return isChoice && typeof id === 'string' ? [addressOf([section, 'templates', id])] : [];
  });
  const staying = chosen.filter((signature) => !pull.some(([address]) => address === signature));
  const returning = [...own].filter(
    ([address]) => staying.some((signature) => isUnder(signature, address)) && !theirs.has(address),
  );
  return [...new Map([...push, ...returning])];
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
