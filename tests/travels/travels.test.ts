import fc from 'fast-check';
import { expect, test } from 'vitest';
import '../quick-pass-phrases.ts';
import { storiesOf } from './stories.ts';
import { travel, WHAT_HAPPENS, type What } from './travel.ts';

const { RUNS, SEED, PLAY } = process.env;
const played = WHAT_HAPPENS.filter((what) => !PLAY || PLAY.split(',').includes(what));

// `RUNS=5000 SEED=7 npx vitest run travels` plays other stories; `PLAY='goes offline,saves a search'` selects the
// kinds of steps.
test('random events lose no change between computers, restore no old one and cause no needless question', async () => {
  const isFine = fc.asyncProperty(
    storiesOf(played),
    async ({ count, steps }) => (await travel(count, steps)).faults.length === 0,
  );
  // The seed is fixed, so that a failure comes from a change of the code, not from chance.
  const run = await fc.check(isFine, { numRuns: Number(RUNS ?? 100), seed: Number(SEED ?? 20_261_228) });
  for (const { count, steps } of run.counterexample ?? []) {
    const { log, faults } = await travel(count, steps);
    expect(faults, log.join('\n')).toEqual([]);
  }
}, 3_600_000);

const on = (computer: number, ...whats: (What | [What, number])[]) =>
  whats.map((one) => {
    const [what, number] = typeof one === 'string' ? [one, 0] : one;
    return { what, computer, number };
  });

// Random steps hardly ever produce the following stories.
test('a mailbox that is removed and added again takes its settings from no other computer', async () => {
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

test('restoring the service to a state before a computer joined takes nothing from that computer', async () => {
  const { faults, log } = await travel(2, [
    ...on(1, 'adds a mailbox', 'signs in', 'goes offline'),
    ...on(
      0,
      'adds a mailbox',
      'marks a folder',
      'makes a letter template',
      'makes a rule',
      'trusts a sender',
    ),
    ...on(0, 'signs in', 'syncs', 'goes offline', ['the service is restored from a backup', 3]),
    ...on(1, 'syncs', ['makes a rule', 1], ['makes a rule', 2], ['makes a rule', 3]),
  ]);
  expect(faults, log.join('\n')).toEqual([]);
});
