import { unreachable } from '../stand-ins/plays.ts';
import { ACTIONS } from './actions.ts';
import { countFromOne, withShortIds } from './counted-ids.ts';
import { backUp, COMPUTER_EVENTS, MAILBOX_EVENTS, SERVICE_EVENTS, TROUBLES } from './events.ts';
import { createPerson, type Person } from './person.ts';
import type { UsedComputer } from './used-computer.ts';

const COMPUTERS = ['a', 'b', 'c'];
/** All computers must agree after this many rounds. */
const ROUNDS = 5;
const EVENTS = { ...COMPUTER_EVENTS, ...MAILBOX_EVENTS, ...SERVICE_EVENTS };

export type What = keyof typeof EVENTS | keyof typeof TROUBLES | keyof typeof ACTIONS;
export const WHAT_HAPPENS = Object.keys({ ...EVENTS, ...TROUBLES, ...ACTIONS }) as What[];
export type Step = { what: What; computer: number; number: number };

const isIn = <Table extends object>(table: Table, what: PropertyKey): what is keyof Table => what in table;

async function take(person: Person, { what, computer: index, number }: Step): Promise<void> {
  const { service, computers, log, look } = person;
  const computer = computers[index % computers.length];
  if (!computer) return;
  const trying = async (event: () => unknown) => {
    try {
      await event();
    } catch (error) {
      log.push(`  ${computer.name} reads: ${error instanceof Error ? error.message : error}`);
    }
  };
  backUp(person);
  if (!isIn(ACTIONS, what)) await computer.finish();
  if (isIn(ACTIONS, what)) {
    // Different for each computer, so that two never set the same value by chance.
    const own = (index % computers.length) * 21 + number;
    if (!computer.isOffline && (await person.isSignedOut(computer))) return;
    await reach(person, computer);
    await trying(() => doAt(person, computer, what, number, own));
    await computer.finish();
    await reach(person, computer);
  } else if (isIn(SERVICE_EVENTS, what)) {
    await SERVICE_EVENTS[what](computer, number, person);
    log.push(what);
  } else if (isIn(MAILBOX_EVENTS, what)) {
    await trying(() => MAILBOX_EVENTS[what](computer, number, person));
    await look(computer, `${computer.name} ${what}`, { isOwnAction: true });
  } else {
    const restore = isIn(TROUBLES, what) ? service.always(...TROUBLES[what]) : undefined;
    const event = isIn(COMPUTER_EVENTS, what) ? COMPUTER_EVENTS[what] : COMPUTER_EVENTS.syncs;
    await trying(() => event(computer, number, person));
    restore?.();
    await computer.look();
    await look(computer, `${computer.name} ${what}`);
  }
}

/** Syncs a computer that is online before and after the person uses it. */
async function reach({ look }: Person, computer: UsedComputer): Promise<void> {
  if (computer.isOffline) return;
  await computer.program.sync();
  await computer.look();
  await look(computer, `${computer.name} syncs`, { isQuiet: true });
}

async function doAt(
  person: Person,
  computer: UsedComputer,
  what: keyof typeof ACTIONS,
  choice: number,
  number: number,
) {
  const { computers, doors, service } = person;
  const { accounts } = await computer.store.load();
  const mailbox = accounts[choice % accounts.length];
  if (!mailbox) return;
  const restore = computer.isOffline && service.always('*', unreachable());
  try {
    await ACTIONS[what]({
      computer,
      mailbox,
      number,
      passwords: doors.passwords,
      isNew: person.isNew(computer),
    });
  } finally {
    if (restore) restore();
    if (what.startsWith('changes the password')) await Promise.all(computers.map(person.noteOpened));
    await person.look(computer, `${computer.name} ${what} (${mailbox.email})`, { isOwnAction: true });
  }
}

/** Signs in and syncs all computers until nothing changes, and answers all questions, the first ones with `takesTheirs`. */
async function meet(person: Person, takesTheirs: boolean): Promise<void> {
  person.log.push('all meet');
  person.waitLong();
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const computer of person.computers) {
      await computer.finish();
      computer.isOffline = false;
      await person.signIn(computer);
      const { auto } = await computer.program.publicState();
      if (!auto) await computer.program.operations.syncConfigureAuto({ enabled: true });
      await computer.program.sync();
      await computer.look();
      await person.look(computer, `${computer.name} syncs`, { isQuiet: true });
      await person.answer(computer, (round % 2 === 0) === takesTheirs);
    }
  }
}

/** Plays the steps on one person's computers, syncs all of them and returns the faults and the needless questions. */
export async function travel(
  count: number,
  steps: readonly Step[],
): Promise<Record<'faults' | 'needless' | 'log', string[]>> {
  countFromOne();
  const person = createPerson(COMPUTERS.slice(0, count));
  try {
    for (const step of steps) await take(person, step);
    await meet(person, steps.length % 2 === 0);
    await person.judgeEnd();
    await person.judgeSilence();
  } catch (error) {
    person.faults.push(String(error instanceof Error ? error.stack : error));
  }
  const { faults, needless, log } = person;
  return {
    faults: faults.map(withShortIds),
    needless: needless.map(withShortIds),
    log: log.map(withShortIds),
  };
}
