/*
 * Defines the steps of a play and converts them between objects, printed lines and random lists.
 * `sayStep` and `readStep` are counterparts, so a step noted during a play can be read back and
 * played again. `randomSteps` draws every property for each step, then keeps the number and
 * mailbox only where the act uses them. The keys of `ACTS` are the valid acts for both reading and
 * drawing.
 */
import fc from 'fast-check';
import { LINES, type Line, MAILBOXES, type Mailbox } from './computer.ts';
import { MOODS, type Mood } from './mail-servers.ts';

/** The possible actions and their relative frequencies. */
const ACTS = {
  writes: 8,
  attaches: 2,
  detaches: 1,
  closes: 2,
  sends: 4,
  insists: 1,
  schedules: 4,
  'takes back': 2,
  deletes: 1,
  looks: 2,
  waits: 3,
  'waits an hour': 3,
  'goes offline': 1,
  'comes online': 2,
  'is restarted': 1,
  disconnects: 2,
  'disconnects for good': 1,
  connects: 1,
  'signs out': 1,
  'signs in': 2,
  'lends the computer': 1,
  'goes back': 2,
  'copies a folder': 1,
  'restores the service': 1,
  'fills the service': 1,
  'tidies the service': 1,
  'fills its disk': 1,
  'has no room for files': 1,
  'has no room for its profile': 1,
  'tidies its disk': 2,
  'sets its clock wrong': 1,
  'sets its clock right': 1,
} as const;
/**
 * An act added to `ACTS` can be drawn at once, but does nothing until `take` in play.ts has a case
 * for it.
 */
type Act = keyof typeof ACTS;

const OF_A_LETTER: readonly Act[] = [
  'writes',
  'attaches',
  'detaches',
  'sends',
  'insists',
  'schedules',
  'takes back',
  'deletes',
];
const IN_A_MAILBOX: readonly Act[] = [
  'writes',
  'attaches',
  'detaches',
  'sends',
  'insists',
  'disconnects',
  'disconnects for good',
  'connects',
];

/** Problems during a step. */
type Trouble = {
  killedAfter?: number;
  line?: readonly Line[];
  server?: Mood;
  /** True if the next step begins at the same time. */
  isMeanwhile?: boolean;
};
export type Step = Trouble & {
  who: string;
  act: Act;
  /** The number of the letter, or of the steps by which the profile folder goes back. */
  number?: number;
  mailbox?: Mailbox;
};

/**
 * The act is matched lazily, so the optional parts get their own groups: "A goes back 3 (killed
 * after: 4)" gives the act "goes back", the number 3 and the trouble "killed after: 4". A number
 * has a single digit.
 */
const FORM =
  /^(?<who>[ABC]) (?<act>[a-z ]+?)(?: (?<number>\d))?(?: in (?<mailbox>[STO]))?(?: \((?<trouble>.+)\))?$/;

/** Reads a step in its printed form: "A sends 2 (server: refuses)". Without a number it is about the first letter. */
export function readStep(text: string): Step {
  const { who = '', act = '', number, mailbox, trouble = '' } = FORM.exec(text)?.groups ?? {};
  // Text that does not fit the form leaves the act empty and fails here too.
  if (!Object.hasOwn(ACTS, act)) throw new Error(`Nobody knows how "${text}" goes`);
  const [kind, value = ''] = trouble.split(': ');
  return {
    who,
    act: act as Act,
    ...(number && { number: Number(number) }),
    ...(mailbox && { mailbox: mailbox as Mailbox }),
    ...(kind === 'killed after' && { killedAfter: Number(value) }),
    ...(kind === 'line' && { line: value.split(', ') as Line[] }),
    ...(kind === 'server' && { server: value as Mood }),
    ...(kind === 'meanwhile' && { isMeanwhile: true }),
  };
}

/**
 * Leaves out the number 1, which is the default when a step is played. At most one trouble is
 * printed, the first in this order. `killedAfter` is compared with undefined because 0 is a valid
 * value.
 */
export function sayStep({ who, act, number = 1, mailbox, ...step }: Step): string {
  const { killedAfter, line, server, isMeanwhile } = step;
  const trouble =
    (killedAfter !== undefined && ` (killed after: ${killedAfter})`) ||
    (line && ` (line: ${line.join(', ')})`) ||
    (server && ` (server: ${server})`) ||
    (isMeanwhile && ' (meanwhile)');
  return `${who} ${act}${number > 1 ? ` ${number}` : ''}${mailbox ? ` in ${mailbox}` : ''}${trouble || ''}`;
}

/**
 * Each drawn step has at most one trouble, which the printed form relies on. The weights add up to
 * 13, so about 6 of 13 steps have none.
 */
const trouble: fc.Arbitrary<Trouble> = fc.oneof(
  { weight: 6, arbitrary: fc.constant({}) },
  { weight: 2, arbitrary: fc.record({ killedAfter: fc.nat(11) }) },
  {
    weight: 2,
    arbitrary: fc.record({ line: fc.array(fc.constantFrom(...LINES), { minLength: 1, maxLength: 6 }) }),
  },
  { weight: 1, arbitrary: fc.record({ server: fc.constantFrom(...MOODS) }) },
  { weight: 2, arbitrary: fc.constant({ isMeanwhile: true }) },
);
const act = fc.oneof(
  ...(Object.keys(ACTS) as Act[]).map((name) => ({ weight: ACTS[name], arbitrary: fc.constant(name) })),
);

/** Returns the same steps for the same seed. */
export function randomSteps(seed: number): Step[] {
  const step = fc.record({
    who: fc.constantFrom('A', 'A', 'A', 'A', 'B', 'B', 'B', 'C'),
    act,
    letter: fc.constantFrom(1, 1, 1, 1, 2),
    far: fc.integer({ min: 1, max: 9 }),
    mailbox: fc.option(fc.constantFrom(...(Object.keys(MAILBOXES) as Mailbox[])), { nil: undefined }),
    trouble,
  });
  // Without the size, fast-check would favour lists much shorter than the maximum.
  const some = fc.array(step, { minLength: 3, maxLength: 25, size: 'max' });
  const [steps = []] = fc.sample(some, { numRuns: 1, seed });
  // "waits" drawn with letter 2, distance 5 and mailbox T keeps none of them, while "goes back"
  // keeps the 5 as its number.
  return steps.map(({ who, act, letter, far, mailbox, trouble }) => ({
    who,
    act,
    ...(letter > 1 && OF_A_LETTER.includes(act) && { number: letter }),
    ...((act === 'goes back' || act === 'copies a folder' || act === 'restores the service') && {
      number: far,
    }),
    ...(mailbox && IN_A_MAILBOX.includes(act) && { mailbox }),
    ...trouble,
  }));
}
