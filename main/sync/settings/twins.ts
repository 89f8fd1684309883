import type { JsonRecord } from '../../../shared/records.ts';
import type { Agreement } from './agreement.ts';
import { ALL, ALL_SETTINGS } from './synced-settings.ts';
import { type Address, addressOf, entryAround, isOrder, stepsOf, UNREAD, type Values } from './values.ts';

/** The ids of entries that two computers have made with the same content: ours, and theirs instead. */
export type Twins = ReadonlyMap<string, string>;
type Entries = ReadonlyMap<Address, readonly (readonly [Address, unknown])[]>;

const PATHS = ALL_SETTINGS.flatMap(({ name, twins }) => (twins ? [[name, ...twins]] : []));

/** Finds equal entries that were made on two computers: ours take the ids of theirs, in all settings. */
export function twinsIn(own: Values, theirs: Values, { local, remote }: Agreement): Twins {
  const ids = new Map<string, string>();
  const agreed = [...Object.keys(local), ...Object.keys(remote)];
  const isNew = (place: Address) => !agreed.some((address) => stepsOf(address).includes(idOf(place)));
  // A group inside another one, or a choice of a signature, is equal only when the ids in it are.
  for (let count = -1; count < ids.size; ) {
    count = ids.size;
    for (const path of PATHS) {
      const [here, there] = [entriesAt(path, own), entriesAt(path, theirs)];
      const taken = new Set(ids.values());
      const free = new Map(
        [...there].flatMap(([place, parts]) =>
          here.has(place) || taken.has(idOf(place)) ? [] : [[contentOf(place, parts, ids), place]],
        ),
      );
      if (free.size === 0) continue;
      for (const [place, parts] of here) {
        if (there.has(place) || ids.has(idOf(place))) continue;
        const content = contentOf(place, parts, ids);
        const twin = free.get(content);
        if (twin === undefined || !isNew(place) || !isNew(twin)) continue;
        ids.set(idOf(place), idOf(twin));
        free.delete(content);
      }
    }
  }
  return ids;
}

const idOf = (place: Address) => stepsOf(place).at(-1) ?? '';

/** Returns the readable entries at a path with all their values. */
function entriesAt(path: readonly string[], side: Values): Entries {
  const [section] = path;
  const inside = [...side].filter(([address, value]) => {
    if (!address.startsWith(`${section}\n`) || value === UNREAD || isOrder(address)) return false;
    const steps = stepsOf(address);
    const around = entryAround(ALL, address);
    return (
      path.every((step, index) => (step === '*' ? steps[index] !== undefined : step === steps[index])) &&
      (!around || side.has(around.head))
    );
  });
  return Map.groupBy(inside, ([address]) => addressOf(stepsOf(address).slice(0, path.length)));
}

/** Returns a text that is the same for equal entries in the same list. */
function contentOf(place: Address, parts: readonly (readonly [Address, unknown])[], ids: Twins): string {
  const list = stepsOf(place).slice(0, -1);
  const content = parts.map(([address, value]) => [address.slice(place.length), value]).sort();
  return renamed(JSON.stringify([list, content]), ids).replaceAll(`"${idOf(place)}"`, '""');
}

const renamed = (text: string, ids: Twins) =>
  [...ids].reduce((all, [id, twin]) => all.replaceAll(`"${id}"`, `"${twin}"`), text);

export const withTwins = (settings: JsonRecord, ids: Twins): JsonRecord =>
  ids.size === 0 ? settings : JSON.parse(renamed(JSON.stringify(settings), ids));
