/*
 * Plays stories of letters written, sent, scheduled or deleted on several computers, and expects
 * `playLetters` to report no faults. The fixed cases also compare which texts left and which can
 * still be read. Two further groups have no such expected texts: one kills the program at
 * successive moments of an act, the other draws its steps from a seed. Both therefore depend
 * wholly on the faults that are recorded while a story is played. When a random story fails, it is
 * cut down to fewer steps and played once more for the report.
 */
import '../quick-pass-phrases.ts';
import { expect, test } from 'vitest';
import { fewestSteps } from './fewest-steps.ts';
import { playLetters } from './play.ts';
import { randomSteps, readStep, type Step, sayStep } from './steps.ts';
import { numberOf } from './version.ts';

/**
 * The steps with a letter and the expected result for its texts, numbered in the order of typing: which are sent, and
 * which can still be read in the end. "1 | 2" means the first on one computer and the second on the other.
 */
const CASES: { letter: string; steps: string; leaves?: string; stays?: string }[] = [
  { letter: 'open on two computers', steps: 'A writes; B looks; B writes; A writes', stays: '2, 3' },
  {
    letter: 'written on elsewhere, with its files',
    steps: 'A attaches; B looks; B writes; A writes; B sends; A sends',
    leaves: '2, 3',
  },
  {
    letter: 'written on after another computer has deleted it, with the only copy of its file',
    steps: 'A attaches; B looks; B deletes; A writes; A sends',
    stays: '2 | ',
  },
  {
    letter: 'written on after another computer has taken its file out',
    steps: 'A attaches; B looks; B detaches; A writes; A sends',
    leaves: '3',
    stays: '2',
  },
  {
    letter: 'written on elsewhere, and its copy is saved offline',
    steps:
      'A attaches; B looks; B writes; A writes (line: fine, unreached, unreached, unreached, unreached); A waits; A sends',
    leaves: '3',
    stays: '2',
  },
  {
    letter: 'written on while the service is slow',
    steps: 'A writes; A writes (line: slow, slow); A writes; A waits; B looks',
    stays: '3',
  },
  {
    letter: 'written on while a large file is on its way',
    steps: 'A attaches 2 (line: slow, slow, slow, slow); A writes 2; A is restarted; A waits; B looks',
    stays: '2',
  },
  {
    letter: 'written on elsewhere while the service is slow, and sent from another mailbox',
    steps: 'A writes; B looks; B writes (line: slow); B writes; A writes; A waits; B sends in O',
    leaves: '3',
    stays: '4',
  },
  {
    letter: 'sent while the service is slow',
    steps: 'A writes; A writes (line: slow, slow); A sends',
    leaves: '2',
  },
  {
    letter: 'saved without an answer and written on',
    steps: 'A writes (line: done in silence, done in silence); A writes; A waits',
    stays: '2',
  },
  {
    letter: 'saved, and its answer is lost',
    steps: 'A writes (line: lost, unreached); A writes; A waits',
    stays: '2',
  },
  {
    letter: 'saved without an answer and deleted offline',
    steps:
      'A writes (line: done in silence, done in silence); A goes offline; A deletes; A comes online; A waits',
  },
  {
    letter: 'written on offline, with an old file and a new one',
    steps:
      'A attaches; A goes offline; A attaches; A writes; A comes online; A waits; A goes offline; A writes; A comes online; A sends',
    leaves: '4',
  },
  {
    letter: 'written on offline and on another computer',
    steps: 'A attaches; B looks; A goes offline; A writes; B writes; A comes online; A waits',
    stays: '2, 3',
  },
  {
    letter: 'written on offline while another computer takes its file out',
    steps: 'A attaches; B looks; A goes offline; A writes; B detaches; A comes online; A waits; A sends',
    leaves: '2',
    stays: '3',
  },
  {
    letter: 'written on offline while another computer deletes it',
    steps: 'A writes; B looks; A goes offline; A writes; B deletes; A comes online; A waits; A sends',
    stays: '2 | ',
  },
  {
    letter: 'written on offline while another computer sends it',
    steps: 'A writes; B looks; A goes offline; A writes; B sends; A comes online; A waits; A sends',
    leaves: '1',
    stays: '2 | ',
  },
  {
    letter: 'the same, and the program starts while the service fails',
    steps:
      'A writes; B looks; A goes offline; A writes; A is restarted; B sends; A comes online; A sends (line: failing, failing, failing, failing, failing)',
    leaves: '1',
    stays: '2 | ',
  },
  {
    letter: 'sent while it moves to the service',
    steps:
      'A goes offline; A writes; A comes online; A looks (line: slow, slow, slow, slow, slow, slow); A sends; B waits',
    leaves: '1',
  },
  {
    letter: 'scheduled while it moves to the service',
    steps:
      'A goes offline; A writes; A comes online; A looks (line: slow, slow, slow, slow, slow, slow); A schedules; B waits',
    leaves: '1',
  },
  {
    letter: 'deleted while it moves to the service',
    steps:
      'A goes offline; A writes; A comes online; A looks (line: slow, slow, slow, slow, slow, slow); A deletes; B waits',
  },
  { letter: 'sent on two computers', steps: 'A writes; B looks; A sends; B sends', leaves: '1' },
  {
    letter: 'sent on two computers at the same time',
    steps: 'A writes; B looks; A sends (meanwhile); B sends',
    leaves: '1',
  },
  {
    letter: 'sent without an answer',
    steps: 'A writes; A waits; A sends (line: done in silence, done in silence); A sends',
    leaves: '1',
  },
  {
    letter: 'sent from another mailbox',
    steps: 'A writes; A goes offline; A writes; A comes online; A sends in O; B waits',
    leaves: '2',
  },
  {
    letter: 'sent from another mailbox after another computer has sent it',
    steps: 'A writes; B looks; A goes offline; A writes; B sends; A comes online; A sends in O',
    leaves: '1',
    stays: '2 | ',
  },
  {
    letter: 'sent from another mailbox while the service fails',
    steps:
      'A writes; A goes offline; A writes; A comes online; A insists in O (line: failing, failing, failing, failing, failing, failing, failing, failing); A waits',
    leaves: '2',
  },
  {
    letter: 'sent as the program ends, and once more from a list that does not know yet',
    steps: 'A writes in O; A sends in S (killed after: 11); B looks; A sends in O',
    leaves: '1',
    stays: '1 | ',
  },
  {
    letter: 'sent while the service is silent, and once more',
    steps: 'A writes; A waits; A sends (line: silent, silent, silent, silent, silent); A sends; A waits',
    leaves: '1',
  },
  {
    letter: 'scheduled without an answer, and the program is killed',
    steps:
      'A writes; A waits; A schedules (line: fine, done in silence, silent); A is restarted; A waits an hour',
    leaves: '1',
  },
  {
    letter: 'scheduled without an answer, and another computer disconnects its mailbox',
    steps:
      'A writes; A waits; A schedules (line: fine, done in silence, silent); B disconnects; A waits an hour',
    stays: '1',
  },
  {
    letter: 'scheduled offline for all devices, which nobody could do for this one',
    steps: 'A writes; A goes offline; A schedules; A waits an hour; A comes online; A waits',
    stays: '1',
  },
  {
    letter: 'due offline on the only computer that knows it',
    steps:
      'A goes offline; A is restarted; A writes; A schedules; A waits an hour; A comes online; A waits; B looks',
    leaves: '1',
  },
  {
    letter: 'begun, and another computer disconnects its mailbox',
    steps: 'B looks; A attaches; B disconnects; A is restarted; A waits; A sends in O',
    leaves: '1',
    stays: ' | 1',
  },
  {
    letter: 'the same, and it is connected anew',
    steps: 'B looks; A writes; B disconnects; A waits; A writes; A connects; A waits; B waits',
    stays: '2',
  },
  {
    letter: 'open while its mailbox is disconnected',
    steps: 'B looks; A writes; B disconnects; A waits; A writes',
    stays: '2 | 1',
  },
  {
    letter: 'left in a disconnected mailbox, and sent from another one on both computers',
    steps: 'A writes; A closes; B looks; B disconnects; A waits; A sends in O; B sends in O',
    leaves: '1',
    stays: ' | 1',
  },
  {
    letter: 'scheduled, and another computer disconnects the last mailbox',
    steps: 'B looks; A attaches; A schedules; B disconnects in T; B disconnects; A waits; A waits an hour',
    stays: '1',
  },
  {
    letter: 'the same, connected anew and sent by that computer',
    steps:
      'B looks; A writes; A schedules; B disconnects; A waits; A connects; B takes back; B waits; B sends; A waits',
    leaves: '1',
  },
  {
    letter: 'refused at its time, and another computer sends it',
    steps: 'A writes; A schedules; A waits an hour (server: refuses); B waits; B sends; A waits',
    leaves: '1',
  },
  {
    letter: 'in a mailbox that is to be disconnected while the disk is full',
    steps: 'A writes; A fills its disk; A disconnects for good; A is restarted',
    stays: '1',
  },
  {
    letter: 'written on after the service went back to it, and what came after it was deleted elsewhere',
    steps:
      'A writes; A writes; A goes offline; A writes; A deletes; B restores the service 5; B waits; B writes; A comes online; A waits',
    stays: '4',
  },
  {
    letter: 'kept here after a sign-out, and the service went back to an earlier text of it',
    steps: 'A writes; A writes; A signs out; B restores the service 3; A signs in; A waits',
    stays: '1, 2',
  },
  {
    letter: 'scheduled while its window shows a text that the service went back from',
    steps: 'A writes; A writes; A restores the service 2; A disconnects; A schedules; A waits an hour',
    stays: '1',
  },
  {
    letter: 'in a mailbox that is disconnected while the service has no list of letters',
    steps: 'A writes; A disconnects (line: not there)',
    stays: '1',
  },
  ...['not there', 'forbidden'].map((answer) => ({
    letter: `written elsewhere, and its mailbox is to be disconnected while the list of letters is ${answer}`,
    steps: `B looks; A writes; B disconnects for good (line: ${answer}); A is restarted; A waits`,
    stays: '1',
  })),
  {
    letter: 'open here while the service went back, and another computer has written as often as this one',
    steps: 'A writes; A writes; A restores the service 2; B writes; A waits; A writes',
    stays: '3, 4',
  },
  {
    letter: 'open here as the list had it before the service went back, and another computer writes on',
    steps:
      'B writes; B writes; A sends (line: unreached, unreached); A restores the service 3; B is restarted; B writes; A writes',
    stays: '3, 4',
  },
  {
    letter: 'deleted here while the service went back, and another computer has written as often as this one',
    steps: 'A writes; A writes; B restores the service 2; B writes; A deletes',
    stays: '3',
  },
  {
    letter: 'new, with a file, and the service is full',
    steps:
      'B fills the service; A attaches; A writes; A is restarted; A writes; B tidies the service; A waits',
    stays: '3',
  },
  ...['not valid', 'forbidden', 'conflicting'].map((answer) => ({
    letter: `new, and the service answers that it is ${answer}`,
    steps: `A looks; A attaches (line: ${`${answer}, `.repeat(8)}fine); A is restarted; A waits`,
    stays: '1',
  })),
  {
    letter: 'written on in a full service, and the program is killed',
    steps:
      'A writes; A fills the service; A attaches; A is restarted; A writes; A tidies the service; A waits',
    stays: '3',
  },
  {
    letter: 'sent after the service has no more room for its last text',
    steps: 'A writes; B looks; B fills the service; A attaches; A sends; B waits',
    leaves: '2',
  },
  {
    letter: 'open on two computers, and gets a file before its copy is saved',
    steps: 'A writes; B looks; B writes; A attaches; A waits; B waits; A sends',
    leaves: '3',
    stays: '2',
  },
  {
    letter:
      'in a mailbox that another computer disconnects without having seen it, and this one signs in anew',
    steps:
      'B looks; A writes; B disconnects for good (line: forgetful, forgetful, forgetful, fine); A signs in; A waits',
    stays: '1 | ',
  },
  {
    letter: 'written on after its mailbox is gone, and the program is killed',
    steps:
      'A writes (line: done in silence); B waits; B disconnects for good; A attaches in S (killed after: 8)',
    stays: '2 | ',
  },
  {
    letter: 'open here while the service went back, written on elsewhere and brought home',
    steps:
      'B writes; B writes; C restores the service 2; C writes; B disconnects for good; B writes; A connects in S',
    stays: '3, 4',
  },
  {
    letter: 'begun, and another computer signs out and in',
    steps: 'A attaches; B looks; B signs out; B signs in; B waits',
    stays: '1',
  },
  {
    letter: 'sent from another mailbox after a sign-out',
    steps: 'A attaches; B looks; B signs out; B sends in O; A waits',
    leaves: '1',
  },
  {
    letter: 'written on elsewhere after a slow save, and written on here after a sign-out',
    steps: 'A writes; B writes (line: unreached); C writes; B signs out; B writes',
    stays: '3, 4',
  },
  {
    letter: 'the same, and is to be deleted here',
    steps: 'A writes; B writes (line: unreached); C writes; B signs out; B deletes',
    stays: '3',
  },
  {
    letter: 'on its way to the service during a sign-out',
    steps:
      'A goes offline; A writes; A comes online; A looks (line: slow, slow, slow, slow, slow, slow); A signs out',
    stays: '1',
  },
  {
    letter: 'written on elsewhere, and scheduled as it was after a sign-out',
    steps: 'B writes in T; A writes; B signs out; B schedules; B waits an hour',
    stays: '2',
  },
  {
    letter: 'sent at its time, and the profile folder is restored',
    steps: 'A writes in O; A schedules; A waits an hour; A goes back 1; A waits',
    leaves: '1',
    stays: '1',
  },
  {
    letter: 'the same in a mailbox of all devices',
    steps: 'A writes; A schedules; A waits an hour; A goes back 1; A waits',
    leaves: '1',
  },
  {
    letter: 'sent, restored and sent again',
    steps: 'A writes in O; A sends; A goes back 1; A sends',
    leaves: '1',
    stays: '1',
  },
  {
    letter: 'begun for all devices, sent from another mailbox, restored and sent again',
    steps: 'A writes in T (killed after: 2); A sends in O; A goes back 1; A waits; A sends in O',
    leaves: '1',
    stays: '1',
  },
  {
    letter: 'sent, restored and sent again while the service denies that it keeps letters',
    steps:
      'A writes in T; A disconnects in T; B looks; B sends in S; B goes back 3; C waits an hour; B writes (line: not there, lost, slow); B sends in S',
    leaves: '1',
    stays: '1 | 2 | ',
  },
  {
    letter: 'sent, restored, and it shall leave again',
    steps: 'A writes in O; A sends; A goes back 1; A insists',
    leaves: '1, 1',
  },
];
// A case that names neither `leaves` nor `stays` still checks both: the empty defaults demand that
// nothing was sent and nothing can be read any more. That is the point of a letter "deleted while
// it moves to the service", where a draft that came back would show up in `stays`.
for (const { letter, steps, leaves = '', stays = '' } of CASES) {
  test(`a letter is ${letter}`, async () => {
    // Steps are parted by a semicolon and a space, so the commas within "(line: slow, slow)" stay
    // inside their step. A comma between two steps would join them into one.
    const { faults, log, versions, ...end } = await playLetters(steps.split('; ').map(readStep));
    // Each text is repeated as often as it left, so a second departure can't hide. A version with
    // `left` 0 adds nothing, one with 1 adds its number once, and the letter that "shall leave
    // again" has `left` 2 and gives "1, 1". The numbers follow the order of `versions`, not the
    // order in which the letters left, so a case can't tell which of two went first.
    const left = versions.flatMap(({ text, left }) => Array(left).fill(numberOf(text))).join(', ');
    // All three results are compared at once, so a failure shows them side by side, with the log
    // of the story as its message. `stays` is compared as a whole string: in "2 | " the space
    // after the bar counts, and an editor that trims it breaks the case.
    expect({ faults, leaves: left, stays: end.stays }, log.join('\n')).toEqual({ faults: [], leaves, stays });
  });
}

// Each act is a test of its own and plays 48 stories: 24 moments in each of two mailboxes. The act
// is put into the step as it stands here, so a new one must be worded as `readStep` understands
// it.
test.for(['writes', 'sends', 'schedules', 'signs out'])(
  'a letter survives each moment at which the program can be killed when somebody %s',
  async (act) => {
    for (const mailbox of ['S', 'O']) {
      // In `startKillable` a count is used up before a piece of outside work and another one after
      // it. With 0 the first work is never begun; with 1 it is carried out, but the program dies
      // before it hears the result; with 2 the second work is never begun. So neighbouring moments
      // differ in whether the world outside has already changed, and a larger stride could skip
      // one of the two kinds.
      for (let moment = 0; moment < 24; moment += 1) {
        // The last two steps bring out what the killing left behind. A letter is scheduled half an
        // hour ahead, so after an hour it is due. Then the person sends it, whether or not it has
        // left already: a program that has forgotten the first departure would let it leave again,
        // and one that has lost the draft has nothing to send.
        const steps = [
          `A writes in ${mailbox}`,
          `A ${act} (killed after: ${moment})`,
          'A waits an hour',
          'A sends',
        ];
        const { faults, log } = await playLetters(steps.map(readStep));
        // Where the letter ends up depends on the moment, so only the faults are compared, not the
        // texts that left or stayed. The check stands inside the loops: the first moment that
        // fails ends the test, and the log belongs to that story alone.
        expect(faults, log.join('\n')).toEqual([]);
      }
    }
  },
);

/*
 * `LETTER_RUNS=5000 LETTER_SEED=1 npx vitest run tests/writing` plays other stories. Each run has its own seed, so
 * LETTER_RUNS=1 with the reported seed repeats a single one.
 */
const { LETTER_RUNS = '200', LETTER_SEED = '2026' } = process.env;

// The time limit at the end grows with the number of runs, 10 seconds for each: the default 200
// runs get 2,000,000 ms, about 33 minutes. The search for a shorter story takes place inside the
// test and uses up the same time.
test(
  'whatever happens, no letter is lost, and none leaves twice without a yes',
  async () => {
    for (let run = 0; run < Number(LETTER_RUNS); run += 1) {
      // The environment gives strings, so the seed has to become a number before the run is added:
      // "2026" + 1 would be "20261" instead of 2027. By default the seeds go from 2026 to 2225.
      const seed = Number(LETTER_SEED) + run;
      const steps = randomSteps(seed);
      const { faults } = await playLetters(steps);
      // `expect.fail` throws, so the first story with a fault ends the test and later seeds are
      // not played. The log of this run isn't needed, because the report takes its log from the
      // shortened story.
      if (faults.length > 0) expect.fail(await shortestStory(seed, steps));
    }
  },
  Number(LETTER_RUNS) * 10_000,
);

/**
 * Makes the message for a failed run. It starts with the seed, which leads back to the full story,
 * followed by the faults, the shortened steps and their log.
 */
async function shortestStory(seed: number, steps: readonly Step[]): Promise<string> {
  // A shorter list counts as failing if it has any fault at all, not necessarily the one that was
  // found first. The reported fault can therefore differ from that of the full story. Every
  // attempt plays its story from the beginning, so this can take much longer than the run itself.
  const fewest = await fewestSteps(steps, async (fewer) => (await playLetters(fewer)).faults.length > 0);
  // The search learns only whether a list fails, so the shortened story is played once more for
  // its faults and log. This relies on the same steps ending in the same way each time; otherwise
  // the report could come out without a fault.
  const { faults, log } = await playLetters(fewest);
  // The steps are joined by the same separator at which those in `CASES` are split, so they stand
  // in the report in the form of a `steps` entry.
  return [`LETTER_SEED=${seed}`, ...faults, '', fewest.map(sayStep).join('; '), '', ...log].join('\n');
}
