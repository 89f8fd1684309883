import fc from 'fast-check';
import { expect, test } from 'vitest';
import '../quick-pass-phrases.ts';
import { storiesOf } from './stories.ts';
import { type Step, travel, WHAT_HAPPENS, type What } from './travel.ts';

const { RUNS, SEED, PLAY } = process.env;
const played = WHAT_HAPPENS.filter((what) => !PLAY || PLAY.split(',').includes(what));

// `RUNS=5000 SEED=7 npx vitest run travels` plays other stories; `PLAY='goes offline,saves a search'` selects the
// kinds of steps.
test('random events lose no change between computers, restore no old one and hardly ever ask needlessly', async () => {
  const asked: string[] = [];
  const isFine = fc.asyncProperty(storiesOf(played), async ({ count, steps }) => {
    const { faults, needless, log } = await travel(count, steps);
    if (needless.length > 0) asked.push([...log, ...needless].join('\n'));
    return faults.length === 0;
  });
  const numRuns = Number(RUNS ?? 100);
  // The seed is fixed, so that a failure comes from a change of the code, not from chance.
  const run = await fc.check(isFine, { numRuns, seed: Number(SEED ?? 20_261_228) });
  for (const { count, steps } of run.counterexample ?? []) {
    const { log, faults } = await travel(count, steps);
    expect(faults, log.join('\n')).toEqual([]);
  }
  // One in thousands of stories ends with a question that wasn't needed, which loses nothing.
  for (const story of asked) console.log(`A question that wasn't needed:\n${story}`);
  expect(asked.length).toBeLessThanOrEqual(Math.ceil(numRuns / 100));
}, 3_600_000);

const on = (computer: number, ...whats: (What | [What, number])[]) =>
  whats.map((one) => {
    const [what, number] = typeof one === 'string' ? [one, 0] : one;
    return { what, computer, number };
  });

// Random steps hardly ever produce the following stories.
const STORIES: Record<string, Step[]> = {
  'a signature is chosen for a mailbox that two computers have renamed': [
    ...on(0, 'adds a mailbox', 'signs in'),
    ...on(1, 'signs in', 'syncs', 'goes offline', 'renames the mailbox'),
    ...on(0, 'goes offline', 'renames the mailbox', ['makes a signature', 3]),
  ],
  'the last marks of a mailbox are taken off': [
    ...on(0, 'adds a mailbox', 'signs in', 'marks a folder'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', 'takes off all marks', 'syncs'),
    ...on(1, 'syncs', ['marks a folder', 1]),
  ],
  'a template is made after the only mailbox with one was removed': [
    ...on(0, ['adds a mailbox', 2], 'makes a letter template', 'adds a mailbox', 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'removes a mailbox', 'makes a letter template', ['writes a plain signature', 2]),
  ],
  'one rule is deleted and another moved at once': [
    ...on(0, 'adds a mailbox', 'signs in', 'makes a rule', ['makes a rule', 1], ['makes a rule', 2]),
    ...on(0, ['makes a rule', 3]),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', 'deletes a rule', ['moves a rule to the top', 1], 'syncs'),
  ],
  'a search is saved anew under its name, for a mailbox that only the computers open': [
    ...on(0, 'adds a mailbox', 'saves a search', 'signs in', 'a mailbox is connected for all devices'),
    ...on(0, ['adds a mailbox', 2], 'syncs'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', ['saves a search anew', 1], 'syncs'),
  ],
  'two computers together have too many searches': [
    ...on(0, 'adds a mailbox', 'has long had full lists', ['adds a mailbox', 1]),
    ...on(0, ['has long had full lists', 1], 'signs in', ['a mailbox is connected for all devices', 1]),
    ...on(1, 'adds a mailbox', ['adds a mailbox', 1], ['adds a mailbox', 2], ['has long had full lists', 2]),
    ...on(1, 'signs in', 'syncs'),
  ],
  'a stored list has nothing in it, and an entry twice': [
    ...on(0, 'adds a mailbox', 'makes a group', 'saves a search', 'makes a rule', 'makes a letter template'),
    ...on(0, 'signs in', 'syncs'),
    ...on(1, 'signs in', 'syncs', 'another program stores nothing and doubles an entry'),
    ...on(0, ['makes a group', 1], 'marks a folder', ['saves a search', 1], ['makes a letter template', 1]),
  ],
  'both computers were set up alike by hand': [
    ...on(0, 'adds a mailbox', 'sets it up as usual', 'signs in'),
    ...on(1, 'adds a mailbox', 'sets it up as usual', 'signs in'),
  ],
  'a mailbox is removed and added again, and takes its settings from no other computer': [
    ...on(0, 'adds a mailbox', 'signs in', 'makes a group', 'puts the mailbox into a group'),
    ...on(0, 'marks a folder'),
    ...on(1, 'signs in'),
    ...on(0, 'syncs', 'goes offline', 'removes a mailbox', 'adds a mailbox', 'syncs'),
  ],
  'a mailbox is removed and added again, and gets its rules and searches back': [
    ...on(0, 'adds a mailbox', 'signs in', 'makes a rule', 'saves a search in the mailbox'),
    ...on(1, 'signs in', 'syncs', 'removes a mailbox', 'adds a mailbox'),
  ],
  'a search is deleted after its mailbox was connected, and before another computer joins': [
    ...on(0, ['adds a mailbox', 1], ['saves a search in the mailbox', 1], 'signs in'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs', 'deletes a search'),
    ...on(1, 'signs in', 'syncs'),
  ],
  'a rule is deleted after its mailbox was connected, while another computer is off': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], 'signs in', 'syncs'),
    ...on(1, 'signs in', 'syncs', 'goes offline'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs', 'deletes a rule'),
    ...on(1, 'syncs'),
  ],
  'a rule is deleted after its mailbox was connected, and before another computer joins': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs', 'deletes a rule'),
    ...on(1, 'signs in', 'syncs'),
  ],
  'the same mailbox has other rules on a second computer, which joins after it was connected': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(1, ['adds a mailbox', 1], ['makes a rule', 1], 'signs in', 'syncs'),
  ],
  'a rule is made while its mailbox is disconnected': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(0, ['a mailbox is disconnected for all devices', 1], 'syncs', ['makes a rule', 1], 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
  ],
  'rules are deleted and moved while their mailbox is disconnected, and it is connected again': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], ['makes a rule', 2], 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(1, 'syncs', ['a mailbox is disconnected for all devices', 1], 'syncs'),
    ...on(0, 'syncs', 'deletes a rule', ['moves a rule to the top', 1]),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
  ],
  'a rule is deleted after its mailbox was connected again, while another computer is off': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(1, 'syncs', ['a mailbox is disconnected for all devices', 1], 'syncs', 'goes offline'),
    ...on(0, 'syncs', ['a mailbox is connected for all devices', 1], 'syncs', 'deletes a rule'),
  ],
  'a rule is deleted after its mailbox was connected, which another computer learns before it syncs': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], 'signs in'),
    ...on(1, 'signs in', 'syncs', 'goes offline'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs', 'deletes a rule'),
    ...on(1, 'only learns what is connected'),
  ],
  'the only rule is deleted offline, and its mailbox is connected': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', 'deletes a rule', ['a mailbox is connected for all devices', 1], 'syncs'),
  ],
  'a new computer has rules for a mailbox that was connected while the one with older rules is off': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], 'signs in', 'goes offline'),
    ...on(0, ['a mailbox is connected for all devices', 1]),
    ...on(1, ['adds a mailbox', 1], ['makes a rule', 5], 'signs in', 'syncs'),
  ],
  'a mailbox is removed from one computer and connected again, which deletes no rule': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(0, ['a mailbox is disconnected for all devices', 1], 'syncs', 'removes a mailbox', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
  ],
  'a rule is deleted, and its mailbox disconnected before another computer knows': [
    ...on(0, 'signs in', ['a mailbox is connected for all devices', 2], 'makes several rules'),
    ...on(1, 'signs in'),
    ...on(0, 'deletes a rule', ['a mailbox is disconnected for all devices', 2]),
  ],
  'rules are deleted and moved, and their mailbox disconnected before its first computer knows': [
    ...on(0, ['adds a mailbox', 1], 'signs in', ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(0, 'makes several rules', 'makes a rule'),
    ...on(1, 'signs in', 'syncs', ['deletes a rule', 1], ['moves a rule to the top', 2]),
    ...on(1, ['a mailbox is disconnected for all devices', 1]),
    ...on(0, 'syncs', ['makes a rule', 1]),
  ],
  'a rule is made for a disconnected mailbox that another computer knew only through the service': [
    ...on(0, 'signs in', ['a mailbox is connected for all devices', 1]),
    ...on(1, 'signs in', ['a mailbox is disconnected for all devices', 1]),
    ...on(0, 'syncs', 'makes a rule'),
  ],
  'rules are deleted, made and moved while their mailbox is connected, and it is disconnected': [
    ...on(0, ['adds a mailbox', 1], 'makes a rule', ['makes a rule', 1], ['makes a rule', 2]),
    ...on(0, 'adds a mailbox', ['makes a rule', 3], ['makes a rule', 5], 'signs in'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(1, 'syncs'),
    ...on(0, ['makes a rule', 6], ['deletes a rule', 2], ['moves a rule to the top', 3], 'syncs'),
    ...on(1, 'syncs', ['a mailbox is disconnected for all devices', 1], 'syncs'),
  ],
  'a rule is moved after its mailbox was disconnected, beside rules of another mailbox': [
    ...on(0, 'adds a mailbox', ['adds a mailbox', 1], 'signs in', ['makes several rules', 1]),
    ...on(0, 'makes several rules'),
    ...on(1, 'signs in'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(1, 'syncs'),
    ...on(0, ['a mailbox is disconnected for all devices', 1], ['moves a rule to the top', 16]),
  ],
  'two computers move rules of different mailboxes while both are off': [
    ...on(0, 'adds a mailbox', ['adds a mailbox', 2], 'signs in'),
    ...on(0, 'makes several rules', ['makes several rules', 1]),
    ...on(1, 'signs in', 'syncs', 'goes offline', ['moves a rule to the top', 1]),
    ...on(0, 'goes offline', ['moves a rule to the top', 1]),
  ],
  'rules of two own mailboxes and of a connected one are made and moved in turn on three computers': [
    ...on(0, 'adds a mailbox', ['adds a mailbox', 1], ['adds a mailbox', 2], 'signs in'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs'),
    ...on(0, 'makes several rules', ['makes several rules', 1], ['makes several rules', 2]),
    ...on(0, ['makes a rule', 3], ['makes a rule', 4], ['makes a rule', 5]),
    ...on(1, 'signs in', 'syncs'),
    ...on(2, 'signs in', 'syncs', ['moves a rule to the top', 5]),
    ...on(1, 'syncs'),
    ...on(0, ['makes several rules', 4]),
    ...on(2, 'moves a rule to the top'),
    ...on(0, 'syncs'),
    ...on(2, 'moves a rule to the top'),
  ],
  'a signature is deleted while another computer has chosen it for a mailbox that only the computers open': [
    ...on(0, 'adds a mailbox', 'signs in'),
    ...on(1, 'signs in', 'syncs', ['makes a signature', 0]),
    ...on(0, 'deletes a signature'),
  ],
  'the others learn that a signature is deleted before they learn that it is no longer chosen': [
    ...on(0, 'adds a mailbox', 'signs in', ['makes a signature', 1]),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', 'deletes a signature', 'syncs only its settings'),
    ...on(1, 'syncs only its settings'),
  ],
  'a mark that a computer has chosen in an answer is taken off by another one': [
    ...on(0, 'adds a mailbox', 'signs in', 'marks a folder'),
    ...on(1, 'signs in', 'syncs'),
    ...on(0, 'goes offline', 'takes off all marks'),
    ...on(1, 'marks a folder', 'goes offline', 'takes the mark off a folder'),
  ],
  'a mark is changed after its mailbox was connected, while another computer is off': [
    ...on(0, ['adds a mailbox', 1], 'marks a folder', 'signs in'),
    ...on(1, 'signs in', 'goes offline'),
    ...on(0, ['a mailbox is connected for all devices', 1], 'syncs', ['marks a folder', 3], 'syncs'),
  ],
  'a mark is made and taken off before another computer knows of it, which has marked the folder twice': [
    ...on(0, 'adds a mailbox', 'signs in'),
    ...on(1, 'signs in'),
    ...on(0, ['marks a folder', 1], 'takes off all marks', 'goes offline', 'marks a folder'),
    ...on(1, 'goes offline', ['marks a folder', 1], 'marks a folder', ['marks a folder', 4]),
    ...on(0, 'syncs'),
  ],
  'a computer announces the letters of a mailbox that is known through the service only': [
    ...on(0, 'signs in', 'a mailbox is connected for all devices', 'syncs', 'wants notices of the mailbox'),
    ...on(1, 'signs in', 'syncs'),
  ],
  'the service is restored to a state before a computer joined, which loses nothing': [
    ...on(1, 'adds a mailbox', 'signs in', 'goes offline'),
    ...on(0, 'adds a mailbox', 'marks a folder', 'makes a letter template', 'makes a rule'),
    ...on(0, 'trusts a sender'),
    ...on(0, 'signs in', 'syncs', 'goes offline', ['the service is restored from a backup', 3]),
    ...on(1, 'syncs', ['makes a rule', 1], ['makes a rule', 2], ['makes a rule', 3]),
  ],
};

test.each(
  Object.entries(STORIES).flatMap(([name, steps]) => [
    [name, steps] as const,
    [`${name} (shared with the browser)`, connected(steps)] as const,
  ]),
)('%s', async (_, steps) => {
  const computers = Math.max(...steps.map(({ computer }) => computer), 1) + 1;
  const { faults, needless, log } = await travel(computers, steps);
  expect([...faults, ...needless], log.join('\n')).toEqual([]);
});

/** Connects all mailboxes for all devices when the first computer has signed in. */
function connected(steps: readonly Step[]): Step[] {
  const first = steps.findIndex(({ what }) => what === 'signs in') + 1;
  const connect = on(
    0,
    ...[0, 1, 2].map((number) => ['a mailbox is connected for all devices', number] as [What, number]),
    'syncs',
  );
  return steps.toSpliced(first, 0, ...connect);
}
