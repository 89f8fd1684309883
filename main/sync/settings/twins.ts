import type { JsonRecord } from '../../../shared/records.ts';
import type { Agreement } from './compare.ts';
import { nameOf, placeIn, stepsOf, UNREAD, type Values } from './form.ts';
import { ALL, SETTINGS } from './synced-settings.ts';

const PATHS = Object.entries(SETTINGS).flatMap(([name, setting]) =>
  'twins' in setting ? [[name, ...setting.twins]] : [],
);

/** Finds equal entries that were made on two computers: ours take the ids of theirs, in all settings. */
export function twinsIn(
  own: Values,
  theirs: Values,
  { local, remote }: Agreement,
): ReadonlyMap<string, string> {
  const ids = new Map<string, string>();
  const agreed = new Set(Object.keys({ ...local, ...remote }).flatMap(stepsOf));
  const renamed = (text: string) =>
    [...ids].reduce((all, [id, twin]) => all.replaceAll(`"${id}"`, `"${twin}"`), text);
  const entriesOf = (side: Values, path: readonly string[]) => {
    const inside = [...side].filter(([address, value]) => {
      const steps = stepsOf(address);
      const { head } = placeIn(ALL, address);
      return (
        value !== UNREAD &&
        (!head || side.has(head)) &&
        steps.length >= path.length &&
        path.every((step, index) => step === '*' || step === steps[index]) &&
        !address.endsWith('\n')
      );
    });
    return Map.groupBy(inside, ([address]) => nameOf(stepsOf(address).slice(0, path.length)));
  };
  const contentOf = (parts: [string, unknown][], place: string) => {
    const id = stepsOf(place).at(-1) ?? '';
    const parent = stepsOf(place).slice(0, -1);
    const content = parts.map(([address, value]) => [address.slice(place.length), value]).sort();
    return renamed(JSON.stringify([parent, content])).replaceAll(`"${id}"`, '""');
  };
  for (let count = -1; count < ids.size; ) {
    count = ids.size;
    for (const path of PATHS) {
      const [here, there] = [entriesOf(own, path), entriesOf(theirs, path)];
      const isNew = (place: string, other: typeof here) =>
        !other.has(place) && !agreed.has(stepsOf(place).at(-1) ?? '');
      const taken = new Set(ids.values());
      const free = new Map(
        [...there].flatMap(([place, parts]) =>
          isNew(place, here) ? [[contentOf(parts, place), stepsOf(place).at(-1) ?? '']] : [],
        ),
      );
      for (const [place, parts] of here) {
        const id = stepsOf(place).at(-1) ?? '';
        const twin = free.get(contentOf(parts, place));
        if (!twin || taken.has(twin) || ids.has(id) || !isNew(place, there)) continue;
        ids.set(id, twin);
        taken.add(twin);
      }
    }
  }
  return ids;
}

export const withTwins = (settings: JsonRecord, ids: ReadonlyMap<string, string>): JsonRecord =>
  ids.size === 0
    ? settings
    : JSON.parse(
        [...ids].reduce(
          (text, [id, twin]) => text.replaceAll(`"${id}"`, `"${twin}"`),
          JSON.stringify(settings),
        ),
      );
