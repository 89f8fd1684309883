/*
 * Drives simulated computers, a service and mail servers through a list of steps, then judges what
 * became of the letters. A step is noted, gets its troubles set and starts through `onItsClock`
 * and `take`. Unless it runs meanwhile, the loop then waits for the work underway, looks at the
 * computers involved and copies the service's data and the profile folders; steps that go back,
 * copy a folder or restore the service draw on these copies. At the end troubles are lifted and
 * time passes, and the letters are judged before leftover ones are sent again.
 */
import { vi } from 'vitest';
import { connectionOf } from '../sync-service/connections.ts';
import { sharedDrafts } from '../sync-service/draft-records.ts';
import { type Backup, type Computer, EMAIL, MAILBOXES } from './computer.ts';
import { judgeLetters } from './judge.ts';
import { createPerson } from './person.ts';
import type { Screen } from './screens.ts';
import { type Step, sayStep } from './steps.ts';
import { numberOf } from './version.ts';
import { createWorld, FILES, FRIEND, VAULT_KEY } from './world.ts';

const WRONG_CLOCK_MS = 3 * 60 * 60_000;

/** Plays the steps of a person on their computers and returns the person with the recorded faults. */
export async function playLetters(steps: readonly Step[]) {
  // The callback reads `person` only when a letter arrives, so no letter may arrive before
  // `createPerson` has run below.
  const world = await createWorld((letter) => person.receive(letter));
  const { time, service, servers, user, connect } = world;
  const person = createPerson(time);
  const { note, screens } = person;
  // Decided from the whole list before the first step, so a plain "disconnects" hides letters too
  // if a later step disconnects for good.
  service.draftSettings.hidesDisconnected = steps.some(({ act }) => act === 'disconnects for good');
  /** Each computer is created at its first use. */
  const computers = new Map<string, Computer>();
  async function computerOf(name: string): Promise<Computer> {
    const known = computers.get(name);
    if (known) return known;
    const computer = world.buyComputer(name);
    computers.set(name, computer);
    await screens.look(computer);
    return computer;
  }

  /** Copies of each computer's profile folder after each step. */
  const backups = new Map<Computer, Backup[]>();

  /** Copies of the service's data after each step. */
  const serviceBackups: ReturnType<typeof backUpService>[] = [];
  // Copies both levels of the file maps, because a shared inner map would let later steps change
  // an old backup. The file values themselves are not cloned.
  function backUpService() {
    const { drafts, files, jobs } = sharedDrafts(user);
    return {
      drafts: structuredClone(drafts),
      files: new Map([...files].map(([id, ofDraft]) => [id, new Map(ofDraft)])),
      jobs: structuredClone(jobs),
    };
  }

  /**
   * True if a computer could not fetch the letters of a disconnected mailbox: it lacked their key, or the service denied
   * having any.
   */
  let isBlind = false;
  const isAnyDisconnected = () =>
    Object.values(MAILBOXES).some((email) => connectionOf(user, email)?.status === 'disconnected');

  const wrongClocks = new Set<Computer>();
  /** Sets the clock ahead while the person uses a computer with a wrong clock. The service's time stays right. */
  async function onItsClock(computer: Computer, work: () => Promise<unknown>): Promise<void> {
    const ahead = wrongClocks.has(computer) ? WRONG_CLOCK_MS : 0;
    // Moves the two clocks in opposite directions: three hours ahead adds 10,800,000 ms to the
    // system time and passes -10,800,000 to the service.
    const turn = (milliseconds: number) => {
      vi.setSystemTime(Date.now() + milliseconds);
      service.advance(-milliseconds);
    };
    turn(ahead);
    // A failure becomes a note instead of a rejection, so the clock is turned back and the play
    // goes on. `ahead` was read before the work, so a step that changes `wrongClocks` still undoes
    // exactly what was added, and takes effect from the computer's next step.
    await work().catch((error: unknown) => note(`  ${error}`));
    turn(-ahead);
  }

  async function take({ act, number = 1, mailbox }: Step, computer: Computer): Promise<unknown> {
    const { program, line, disk } = computer;
    switch (act) {
      case 'writes':
        return person.write(computer, number, mailbox);
      case 'attaches':
        computer.choose(FILES[number - 1] ?? '');
        return person.write(computer, number, mailbox, 'more');
      case 'detaches':
        return person.write(computer, number, mailbox, 'none');
      case 'closes':
        return person.close(computer);
      case 'sends':
        return person.send(computer, number, mailbox);
      case 'insists':
        return person.send(computer, number, mailbox, true);
      case 'schedules':
        return person.schedule(computer, number);
      case 'takes back':
        return person.takeBack(computer, number);
      case 'deletes':
        return person.delete(computer, number);
      case 'looks':
        return undefined;
      case 'waits':
        return time.pass(1);
      case 'waits an hour':
        return time.pass(60);
      case 'goes offline':
        line.later = 'unreached';
        return undefined;
      case 'comes online':
        line.later = 'fine';
        return undefined;
      case 'is restarted':
        return screens.restart(computer);
      case 'disconnects':
      case 'disconnects for good':
        await screens.use(computer, () => program().disconnect(mailbox ?? 'S'));
        if (service.draftSettings.hidesDisconnected) {
          person.hideLetters(mailbox ?? 'S', [...computers.values()]);
        }
        return undefined;
      case 'connects': {
        const email = MAILBOXES[mailbox ?? 'S'];
        if (connectionOf(user, email)?.status === 'disconnected') connect(mailbox ?? 'S');
        return undefined;
      }
      case 'signs out':
        return screens.use(computer, () => program().signOut());
      case 'signs in': {
        const isDone = await screens.use(computer, () => program().signIn(EMAIL));
        const { sync } = await computer.profile.load();
        // Checked even if the program was killed during the sign-in. Once true, it stays true for
        // the rest of the play.
        isBlind ||= sync?.vaultKey !== VAULT_KEY;
        return isDone;
      }
      case 'lends the computer':
        await person.close(computer);
        return screens.use(computer, () => program().signIn(FRIEND));
      case 'goes back': {
        // The last backup is the state after the latest round, so it is skipped: of five backups,
        // number 1 picks the fourth. If the number reaches too far back, the oldest is used;
        // without backups nothing happens.
        const backup = backups.get(computer)?.at(-number - 1) ?? backups.get(computer)?.[0];
        return backup && person.restore(computer, backup);
      }
      case 'copies a folder': {
        const others = [...backups].filter(([other]) => other !== computer);
        // The remainder keeps the index in range: with two other computers, number 3 picks the
        // second. With none, the remainder is NaN, the lookup gives undefined and the step does
        // nothing.
        const backup = others[number % others.length]?.[1].at(-1);
        return backup && person.takeOver(computer, backup);
      }
      case 'restores the service': {
        // Waits for pending requests: otherwise one could arrive before the restore and be answered after it.
        await time.pass(1);
        // Removes the last `number` backups and restores the oldest of them: of five, number 2
        // removes the fourth and fifth and restores the fourth. The chosen one leaves the list
        // too, as its objects now become the live data and would change with it.
        const backup = serviceBackups.splice(-number)[0];
        if (!backup) return undefined;
        Object.assign(sharedDrafts(user), backup);
        return person.loseService([...computers.values()]);
      }
      case 'fills the service':
      case 'tidies the service':
        service.draftSettings.isFull = act === 'fills the service';
        return undefined;
      case 'fills its disk':
        disk.fullFor = 'both';
        return undefined;
      case 'has no room for files':
        disk.fullFor = 'files';
        return undefined;
      case 'has no room for its profile':
        disk.fullFor = 'profile';
        return undefined;
      case 'tidies its disk':
        disk.fullFor = undefined;
        return undefined;
      case 'sets its clock wrong':
        wrongClocks.add(computer);
        return undefined;
      case 'sets its clock right':
        wrongClocks.delete(computer);
        return undefined;
    }
  }

  const underway = new Map<Computer, Promise<void>>();
  for (const step of steps) {
    const computer = await computerOf(step.who);
    // A computer does one step at a time, while others may still be busy. The new look lets the
    // person act on what the earlier step left on the screen.
    if (underway.has(computer)) {
      await underway.get(computer);
      await screens.look(computer);
    }
    // If a letter arrives just when the service loses or hides letters, no list contains it.
    const isHiding = service.draftSettings.hidesDisconnected && step.act.startsWith('disconnects');
    const isAlone = isHiding || step.act === 'restores the service';
    if (isAlone) {
      await Promise.all(underway.values());
      await time.settle();
    }
    note(sayStep(step));
    // The program tells texts apart by the time of their saving, and no person types two in the same millisecond.
    vi.setSystemTime(Date.now() + 1);
    // Set anew for each step, so that a trouble of an earlier step does not linger. The mood is
    // shared by all computers and also affects work still underway.
    computer.program().killAfter(step.killedAfter ?? Number.POSITIVE_INFINITY);
    computer.line.next = [...(step.line ?? [])];
    servers.mood = step.server ?? 'takes it';
    underway.set(
      computer,
      onItsClock(computer, () => take(step, computer)),
    );
    // A step that must be alone ignores its meanwhile mark, so the next step can't overlap it.
    if (step.isMeanwhile && !isAlone) continue;
    await Promise.all(underway.values());
    await time.settle();
    isBlind ||= step.line?.includes('forgetful') === true && isAnyDisconnected();
    // The kill limit is lifted before looking, so that a limit meant for the step can't end the
    // program during the look.
    for (const one of underway.keys()) {
      one.program().killAfter(Number.POSITIVE_INFINITY);
      await screens.look(one);
    }
    underway.clear();
    // Backups are taken only when all work has ended. Steps that ran meanwhile therefore share one
    // backup with the step that ended the round, and going back counts rounds, not single steps.
    serviceBackups.push(backUpService());
    for (const one of computers.values()) {
      backups.set(one, [...(backups.get(one) ?? []), await one.backUp()]);
    }
  }

  // If the last step is marked as meanwhile, the loop ends with work still underway.
  await Promise.all(underway.values());

  note('In the end everything is reached again, and what waits must leave');
  servers.mood = 'takes it';
  service.draftSettings.isFull = false;
  for (const { line, disk } of computers.values()) {
    Object.assign(line, { next: [], later: 'fine' });
    disk.fullFor = undefined;
  }
  await time.pass(2);
  for (const computer of computers.values()) {
    screens.restart(computer);
    const { sync } = await computer.profile.load();
    // Covers a computer that is signed out, lent to the friend or left with another key; otherwise
    // its waiting letters could not be judged as the person's own.
    if (!sync?.token || sync.email !== EMAIL || sync.vaultKey !== VAULT_KEY) {
      await screens.use(computer, () => computer.program().signIn(EMAIL));
    }
  }
  // Eight hours and then twice half an hour, with a look after each, so that the screens are
  // current when the letters are judged.
  for (const minutes of [480, 30, 30]) {
    await time.pass(minutes);
    for (const computer of computers.values()) await screens.look(computer);
  }
  person.faults.push(...service.malformed);
  person.faults.push(
    ...(await judgeLetters(
      person,
      [...computers.values()],
      isBlind || service.draftSettings.hidesDisconnected,
    )),
  );
  // Sorted by name, so that the result does not depend on which computer was used first. It is
  // taken before the letters are sent again, which may change the screens.
  const byName = [...computers.values()].toSorted((one, other) => one.name.localeCompare(other.name));
  const stays = whatStays(byName.map(screens.of));
  // If a sent letter is still among the drafts, the program must ask before it sends the letter again.
  for (const computer of computers.values()) {
    for (const { letter } of person.leftAndShown(computer)) {
      note(`${computer.name} sends ${letter} again`);
      await person.send(computer, letter);
    }
  }
  world.end();
  return { ...person, stays };
}

/** Returns the numbers of the texts that can still be read: once if all computers agree, otherwise for each. */
function whatStays(screens: readonly Screen[]): string {
  const shown = screens.map(({ drafts, schedule }) => {
    // Scheduled letters with another status are left out, as they are not waiting for the person.
    const inTrouble = schedule.filter(({ status }) => status === 'attention' || status === 'rejected');
    const texts = [...drafts.map(({ text }) => text), ...inTrouble.map(({ subject }) => subject)];
    return texts.map(numberOf).toSorted().join(', ');
  });
  // Screens showing "1" and "1" give "1", while "1" and "1, 2" give "1 | 1, 2". Without computers
  // the result is empty.
  return [...new Set(shown)].length > 1 ? shown.join(' | ') : (shown[0] ?? '');
}
