import fc from 'fast-check';
import { expect, test } from 'vitest';
import '../quick-pass-phrases.ts';
import { storiesOf } from './stories.ts';
import { travel, WHAT_HAPPENS, type What } from './travel.ts';

const { RUNS, SEED, PLAY } = process.env;
const played = WHAT_HAPPENS.filter((what) => !PLAY || PLAY.split(',').includes(what));

// `RUNS=5000 SEED=7 npx vitest run travels` plays others; `PLAY='goes offline,saves a search'` chooses.
test('whatever happens on the way, no change is lost between computers, none comes back, and nobody is asked in vain', async () => {
  const isFine = fc.asyncProperty(
    storiesOf(played),
    async ({ count, steps }) => (await travel(count, steps)).faults.length === 0,
  );
  // The same runs each time: what fails was broken by a change, not by chance.
  const run = await fc.check(isFine, { numRuns: Number(RUNS ?? 100), seed: Number(SEED ?? 20_261_228) });
  for (const { count, steps } of run.counterexample ?? []) {
    const { log, faults } = await travel(count, steps);
    expect(faults, log.join('\n')).toEqual([]);
  }
}, 3_600_000);

// Chance hardly ever tells this story.
test('a mailbox that is removed and added again takes its settings from no other computer', async () => {
  const on = (computer: number, ...whats: What[]) => whats.map((what) => ({ what, computer, number: 0 }));
  const { faults, log } = await travel(2, [
    ...on(
      0,
      'adds a mailbox',
      'signs in',
      'makes a group',
      'puts the mailbox into a group',
      'marks a folder',
    ),
    ...on(1, 'signs in'),
    ...on(0, 'syncs', 'goes offline', 'removes a mailbox', 'adds a mailbox', 'syncs'),
  ]);
  expect(faults, log.join('\n')).toEqual([]);
});
