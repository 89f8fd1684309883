import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { createMailService } from '../../main/mail/mail-service.ts';
import { deriveSyncCredentials } from '../../main/sync/sync-password.ts';
import { connectionOf, connectMailbox } from '../sync-service/connections.ts';
import { keyState } from '../sync-service/data-key.ts';
import { createSyncService } from '../sync-service/sync-service.ts';
import { testAccount } from '../test-account.ts';
import {
  type Backup,
  type Computer,
  createComputer,
  EMAIL,
  MAILBOXES,
  type Mailbox,
  PASSWORD,
} from './computer.ts';
import { judgeLetters } from './judge.ts';
import { createMailServers } from './mail-servers.ts';
import { createPerson } from './person.ts';
import { startQuickTime } from './quick-time.ts';
import { type Step, sayStep } from './steps.ts';
import { contentOf } from './version.ts';

const FRIEND = 'vera@example.org';
const FILES = ['смета.txt', 'фото.txt'];
const VAULT_KEY = Buffer.alloc(32, 7).toString('base64url');
const WRONG_CLOCK_MS = 3 * 60 * 60_000;
const folder = mkdtempSync(join(tmpdir(), 'letters-'));
for (const name of FILES) writeFileSync(join(folder, name), contentOf(name));
process.on('exit', () => rmSync(folder, { recursive: true }));

/** A person does all this on their computers. Answers the person, with the faults that they found. */
export async function playLetters(steps: readonly Step[]) {
  const time = startQuickTime('2026-10-05T10:00:00Z');
  const service = createSyncService();
  const person = createPerson(time);
  const { note, screens } = person;
  const servers = createMailServers(person.receive);
  service.mail.mail = createMailService(servers.reachedThrough(time.during));
  for (const email of [EMAIL, FRIEND]) {
    const { password } = await deriveSyncCredentials(email, PASSWORD, service.origin);
    keyState(service.addUser({ email, credential: password })).managed = VAULT_KEY;
  }
  const user = service.user(EMAIL);
  const connect = (mailbox: Mailbox) => {
    const email = MAILBOXES[mailbox];
    const login = testAccount({ email, password: 'x' }, { host: 'mail.example.org', port: 993 });
    connectMailbox(user, { provider: 'custom', email }, login);
  };
  connect('S');
  connect('T');
  service.draftSettings.hidesDisconnected = steps.some(({ act }) => act === 'disconnects for good');
  /** Each is bought when it is first used. */
  const computers = new Map<string, Computer>();
  async function computerOf(name: string): Promise<Computer> {
    const known = computers.get(name);
    if (known) return known;
    const computer = createComputer(name, { service, servers, time, vaultKey: VAULT_KEY });
    computers.set(name, computer);
    await screens.look(computer);
    return computer;
  }

  /** The profile folder of each computer as it was after each step. */
  const backups = new Map<Computer, Backup[]>();

  /** A computer lacked the key to the letters, and could not bring them home when their mailbox was disconnected. */
  let isBlind = false;

  const wrongClocks = new Set<Computer>();
  /** The clock of the computer goes ahead while somebody works on it. The service knows better. */
  async function onItsClock(computer: Computer, work: () => Promise<unknown>): Promise<void> {
    const ahead = wrongClocks.has(computer) ? WRONG_CLOCK_MS : 0;
    const turn = (milliseconds: number) => {
      vi.setSystemTime(Date.now() + milliseconds);
      service.advance(-milliseconds);
    };
    turn(ahead);
    await work().catch((error: unknown) => note(`  ${error}`));
    turn(-ahead);
  }

  async function take({ act, number = 1, mailbox }: Step, computer: Computer): Promise<unknown> {
    const { program, line } = computer;
    switch (act) {
      case 'writes':
        return person.write(computer, number, mailbox);
      case 'attaches':
        computer.choose(join(folder, FILES[number - 1] ?? ''));
        return person.write(computer, number, mailbox, true);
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
        return screens.use(computer, () => program().disconnect(mailbox ?? 'S'));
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
        isBlind ||= sync?.vaultKey !== VAULT_KEY;
        return isDone;
      }
      case 'lends the computer':
        await person.close(computer);
        return screens.use(computer, () => program().signIn(FRIEND));
      case 'goes back': {
        const backup = backups.get(computer)?.at(-number - 1) ?? backups.get(computer)?.[0];
        return backup && person.restore(computer, backup);
      }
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
    if (underway.has(computer)) {
      await underway.get(computer);
      await screens.look(computer);
    }
    note(sayStep(step));
    computer.program().killAfter(step.killedAfter ?? Number.POSITIVE_INFINITY);
    computer.line.next = [...(step.line ?? [])];
    servers.mood = step.server ?? 'takes it';
    underway.set(
      computer,
      onItsClock(computer, () => take(step, computer)),
    );
    if (step.isMeanwhile) continue;
    await Promise.all(underway.values());
    await time.settle();
    for (const one of underway.keys()) {
      one.program().killAfter(Number.POSITIVE_INFINITY);
      await screens.look(one);
    }
    underway.clear();
    for (const one of computers.values()) {
      backups.set(one, [...(backups.get(one) ?? []), await one.backUp()]);
    }
  }

  await Promise.all(underway.values());

  note('In the end everything is reached again, and what waits must leave');
  servers.mood = 'takes it';
  for (const { line } of computers.values()) Object.assign(line, { next: [], later: 'fine' });
  await time.pass(2);
  for (const computer of computers.values()) {
    screens.restart(computer);
    const { sync } = await computer.profile.load();
    if (!sync?.token || sync.email !== EMAIL || sync.vaultKey !== VAULT_KEY) {
      await screens.use(computer, () => computer.program().signIn(EMAIL));
    }
  }
  for (const minutes of [240, 30, 30]) {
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
  // Whoever finds a letter among the drafts that has left must be asked before it leaves again.
  for (const computer of computers.values()) {
    for (const { letter } of person.leftAndShown(computer)) {
      note(`${computer.name} sends ${letter} again`);
      await person.send(computer, letter);
    }
  }
  for (const computer of computers.values()) computer.program().kill();
  return person;
}
