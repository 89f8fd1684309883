import type { Agreement } from './agreement.ts';
import { renamed } from './stored-settings.ts';
import { type Address, isOrder, isUnder, keysIn, listOf, stepsOf, UNREAD, type Values } from './values.ts';

/** The ids of entries that two computers have made with the same content: ours, and theirs instead. */
type Twins = ReadonlyMap<string, string>;
type Entry = { id: string; list: Address; parts: readonly (readonly [Address, unknown])[] };

/** Finds equal entries that were made on two computers: ours take the ids of theirs, in all settings. */
export function twinsIn(own: Values, theirs: Values, { local, remote }: Agreement): Twins {
  const ids = new Map<string, string>();
  let [here, there] = [entriesOnlyIn(own, theirs), entriesOnlyIn(theirs, own)];
  if (here.length === 0 || there.length === 0) return ids;
  const agreed = new Set(Object.keys({ ...local, ...remote }).flatMap(stepsOf));
  const isNew = ({ id }: Entry) => !agreed.has(id);
  [here, there] = [here.filter(isNew), there.filter(isNew)];
  // A group inside another one, or a choice of a signature, is equal only when the ids in it are.
  for (let count = -1; count < ids.size; ) {
    count = ids.size;
    const taken = new Set(ids.values());
    const free = there.filter(({ id }) => !taken.has(id));
    const twins = new Map(free.map((entry) => [contentOf(entry, ids), entry.id]));
    for (const entry of here.filter(({ id }) => !ids.has(id))) {
      const content = contentOf(entry, ids);
      const twin = twins.get(content);
      if (twin !== undefined) ids.set(entry.id, twin);
      twins.delete(content);
    }
  }
  return ids;
}

/** Returns the readable entries of all lists that the other side doesn't have. */
const entriesOnlyIn = (side: Values, other: Values): Entry[] =>
  [...side].flatMap(([address, order]) => {
    if (!isOrder(address)) return [];
    const list = `${listOf(address)}\n`;
    const known = keysIn(other.get(address));
    return keysIn(order).flatMap((id) => {
      const parts = known.includes(id) ? [] : [...side].filter(([address]) => isUnder(list + id, address));
      return parts.length === 0 || parts.some(([, value]) => value === UNREAD) ? [] : [{ id, list, parts }];
    });
  });

/** Returns a text that is the same for equal entries in the same list. */
function contentOf({ id, list, parts }: Entry, ids: Twins): string {
  const content = parts.map(([address, value]) => [address.slice(list.length + id.length), value]).sort();
  return JSON.stringify(renamed([list, content], new Map([...ids, [id, '']])));
}
