import '../quick-pass-phrases.ts';
import { afterEach, expect, test, vi } from 'vitest';
import { fewestSteps } from './fewest-steps.ts';
import { playLetters } from './play.ts';
import { type Act, randomSteps, readStep, type Step, sayStep } from './steps.ts';

/** What the program doesn't bear yet. */
const ACTS_NOT_YET: Act[] = ['disconnects for good'];
const NOT_YET: string[] = [];

afterEach(() => {
  vi.useRealTimers();
});

/** How often the letter leaves, and what happens before. */
const CASES: Record<string, [number, string]> = {
  'scheduled, and another computer disconnects the last mailbox': [
    0,
    'B looks; A writes; A schedules; B disconnects in T; B disconnects; A waits; A waits an hour',
  ],
  'begun, and another computer disconnects its mailbox': [
    0,
    'B looks; A writes; B disconnects; A is restarted; A waits',
  ],
  'the same, and it is connected anew': [
    0,
    'B looks; A writes; B disconnects; A waits; A writes; A connects; A waits; B waits',
  ],
  'open while its mailbox is disconnected': [0, 'B looks; A writes; B disconnects; A waits; A writes'],
  'left in a disconnected mailbox, and sent from another one on both computers': [
    1,
    'A writes; A closes; B looks; B disconnects; A waits; A sends in O; B sends in O',
  ],
  'sent at its time, and the profile folder is restored': [
    1,
    'A writes in O; A schedules; A waits an hour; A goes back 1; A waits',
  ],
  'the same in a mailbox of all devices': [
    1,
    'A writes; A schedules; A waits an hour; A goes back 1; A waits',
  ],
  'sent, restored and sent again': [1, 'A writes in O; A sends; A goes back 1; A sends'],
  'sent, restored, and it shall leave again': [2, 'A writes in O; A sends; A goes back 1; A insists'],
  'sent on two computers': [1, 'A writes; B looks; A sends; B sends'],
  'sent on two computers at the same time': [1, 'A writes; B looks; A sends (meanwhile); B sends'],
  'saved without an answer and written on': [
    0,
    'A writes (line: done in silence, done in silence); A writes; A waits',
  ],
  'saved without an answer and deleted offline': [
    0,
    'A writes (line: done in silence, done in silence); A goes offline; A deletes; A comes online; A waits',
  ],
  'written on offline while another computer sends it': [
    1,
    'A writes; B looks; A goes offline; A writes; B sends; A comes online; A waits; A sends',
  ],
  'written on offline and on another computer': [
    0,
    'A writes; B looks; A goes offline; A writes; B writes; A comes online; A waits',
  ],
  'written on elsewhere, and scheduled as it was after a sign-out': [
    0,
    'B writes in T; A writes; B signs out; B schedules; B waits an hour',
  ],
  'open on two computers': [0, 'A writes; B looks; B writes; A writes'],
  'scheduled without an answer, and the program is killed': [
    1,
    'A writes; A waits; A schedules (line: done in silence, done in silence); A is restarted; A waits an hour',
  ],
  'sent without an answer': [
    1,
    'A writes; A waits; A sends (line: done in silence, done in silence); A sends',
  ],
  'due offline, and another computer has sent it': [
    1,
    'A writes; B looks; A goes offline; A schedules; B sends; A waits an hour; A comes online; A waits',
  ],
  'due offline': [1, 'A writes; A goes offline; A schedules; A waits an hour; A comes online; A waits'],
  'sent from another mailbox while the service is silent': [
    1,
    'A writes; A waits; A sends in O (line: silent, silent, silent, silent, silent); A insists in O; A waits',
  ],
};
test.for(Object.entries(CASES))('a letter is %s', async ([name, [times, steps]], { skip }) => {
  skip(NOT_YET.includes(name));
  const { faults, log, versions } = await playLetters(steps.split('; ').map(readStep));
  expect(faults, log.join('\n')).toEqual([]);
  expect(
    versions.reduce((sum, { left }) => sum + left, 0),
    log.join('\n'),
  ).toBe(times);
});

test.for(['writes', 'sends', 'schedules', 'signs out'])(
  'a letter survives each moment at which the program can be killed when somebody %s',
  async (act) => {
    for (const mailbox of ['S', 'O']) {
      for (let moment = 0; moment < 24; moment += 1) {
        const steps = [
          `A writes in ${mailbox}`,
          `A ${act} (killed after: ${moment})`,
          'A waits an hour',
          'A sends',
        ];
        const { faults, log } = await playLetters(steps.map(readStep));
        expect(faults, log.join('\n')).toEqual([]);
      }
    }
  },
);

/*
 * LETTER_RUNS=5000 LETTER_SEED=1 npx vitest run tests/writing
 *
 * plays other lives. Each run has a seed of its own, so LETTER_RUNS=1 with the seed that is told plays one again.
 */
const { LETTER_RUNS = '200', LETTER_SEED = '2026' } = process.env;

test(
  'whatever happens, no letter is lost, and none leaves twice without a yes',
  async () => {
    for (let run = 0; run < Number(LETTER_RUNS); run += 1) {
      const seed = Number(LETTER_SEED) + run;
      const steps = randomSteps(seed, ACTS_NOT_YET);
      const { faults } = await playLetters(steps);
      if (faults.length > 0) expect.fail(await shortestStory(seed, steps));
    }
  },
  Number(LETTER_RUNS) * 10_000,
);

async function shortestStory(seed: number, steps: readonly Step[]): Promise<string> {
  const fewest = await fewestSteps(steps, async (fewer) => (await playLetters(fewer)).faults.length > 0);
  const { faults, log } = await playLetters(fewest);
  return [`LETTER_SEED=${seed}`, ...faults, '', fewest.map(sayStep).join('; '), '', ...log].join('\n');
}
