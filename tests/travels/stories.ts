import fc from 'fast-check';
import { ACTIONS } from './actions.ts';
import type { Step, What } from './travel.ts';

/** Steps on two or three computers. */
type Story = { count: number; steps: Step[] };

const count = fc.integer({ min: 2, max: 3 });
const stepOf = (whats: readonly What[], maxNumber = 20): fc.Arbitrary<Step> =>
  fc.record({ what: fc.constantFrom(...whats), computer: fc.nat(2), number: fc.nat(maxNumber) });
const everywhere = (what: What): Step[] => [0, 1, 2].map((computer) => ({ what, computer, number: 0 }));

/** Uses only a few kinds of steps in a story, so that the computers get into conflicts. */
export function storiesOf(played: readonly What[]): fc.Arbitrary<Story> {
  const actions = played.filter((what) => what in ACTIONS);
  /** Actions that stand together concern the same setting. */
  const related = fc.nat(Math.max(0, actions.length - 1)).map((first) => actions.slice(first, first + 4));
  const some = fc.subarray([...played], { minLength: 1, maxLength: Math.min(8, played.length) });
  const anything = fc.tuple(some, related).chain((parts) => {
    const few = parts.flat();
    const step = fc.oneof(
      { weight: 1, arbitrary: stepOf(['syncs', 'signs in', 'goes offline']) },
      { weight: 2, arbitrary: stepOf(few) },
    );
    const mailboxes = fc.array(stepOf(['adds a mailbox'], 2), { maxLength: 6, size: 'max' });
    const steps = fc
      .tuple(mailboxes, fc.array(step, { maxLength: 24, size: 'max' }))
      .map((parts) => parts.flat());
    return fc.record({ count, steps });
  });

  if (actions.length === 0) return anything;
  /** All computers change the same few settings while they are offline. */
  const apart = related.chain((few) => {
    const all = [...everywhere('adds a mailbox'), ...everywhere('signs in')];
    const known = fc.oneof(fc.constant(all), fc.subarray(all));
    const set = fc.array(stepOf(few, 4), { minLength: 2, maxLength: 8, size: 'max' });
    const steps = fc
      .tuple(
        known,
        set,
        fc.constant(everywhere('goes offline')),
        set,
        fc.array(stepOf(played), { maxLength: 3 }),
      )
      .map((parts) => parts.flat());
    return fc.record({ count, steps });
  });
  return fc.oneof(anything, apart);
}
