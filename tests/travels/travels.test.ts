import fc from 'fast-check';
import { expect, test } from 'vitest';
import '../quick-pass-phrases.ts';
import { travel, WHAT_HAPPENS, type What } from './travel.ts';

const { RUNS, SEED, PLAY } = process.env;
const played = WHAT_HAPPENS.filter((what) => !PLAY || PLAY.split(',').includes(what));

const stepOf = (whats: readonly What[], maxNumber = 20) =>
  fc.record({ what: fc.constantFrom(...whats), computer: fc.nat(2), number: fc.nat(maxNumber) });
/** A few things at a time, so that the computers meet over them. */
const story = fc.subarray(played, { minLength: 1, maxLength: 8 }).chain((few) =>
  fc.record({
    count: fc.integer({ min: 2, max: 3 }),
    mailboxes: fc.array(stepOf(['adds a mailbox'], 1), { maxLength: 5 }),
    steps: fc.array(
      fc.oneof(
        { weight: 1, arbitrary: stepOf(['syncs', 'signs in', 'goes offline']) },
        { weight: 2, arbitrary: stepOf(few) },
      ),
      { maxLength: 24 },
    ),
  }),
);
const play = ({ count, mailboxes, steps }: typeof story extends fc.Arbitrary<infer Story> ? Story : never) =>
  travel(count, [...mailboxes, ...steps]);

// `RUNS=5000 SEED=7 npx vitest run travels` plays others; `PLAY='goes offline,saves a search'` chooses.
test('whatever happens on the way, no change is lost between computers, none comes back, and nobody is asked in vain', async () => {
  const isFine = fc.asyncProperty(story, async (told) => (await play(told)).faults.length === 0);
  // The same runs each time: what fails was broken by a change, not by chance.
  const run = await fc.check(isFine, { numRuns: Number(RUNS ?? 120), seed: Number(SEED ?? 20_261_228) });
  for (const told of run.counterexample ?? []) {
    const { log, faults } = await play(told);
    expect(faults, log.join('\n')).toEqual([]);
  }
}, 3_600_000);
