/*
 * Plays a random story of one person who writes letters on two computers while requests, mail
 * servers and programs fail. `LETTER_STEPS` generates the steps, and `writeLetters` sets up the
 * trouble of each step before it lets the person act. Letters sent by the service and by the
 * computers all pass through one `deliver`, which reads and resets the shared `server` behaviour.
 * After the last step the faults are lifted, and rounds of looking, ticking and passing time let
 * waiting letters leave before the person judges the result.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import fc from 'fast-check';
import { vi } from 'vitest';
import { UnreachedServer } from '../../main/kit/unreached-server.ts';
import { UnconfirmedDelivery } from '../../main/mail/smtp/smtp-send-error.ts';
import { UserError } from '../../shared/user-error.ts';
import { sharedDrafts } from '../sync-service/draft-records.ts';
import { createSyncService } from '../sync-service/sync-service.ts';
import { contentOf } from './letter.ts';
import { createPerson } from './person.ts';
import { createWritingComputer, EMAIL, type Line, type WritingComputer } from './writing-computer.ts';

/**
 * How often each act is drawn. The weights add up to 28, so a look comes about once in 7 steps and
 * a restart once in 28.
 */
const ACTS = {
  look: 4,
  open: 1,
  save: 3,
  close: 3,
  send: 3,
  schedule: 3,
  delete: 1,
  'take back': 3,
  tick: 2,
  wait: 3,
  restart: 1,
  line: 1,
};
const act = fc.oneof(
  ...Object.entries(ACTS).map(([name, weight]) => ({
    weight,
    arbitrary: fc.constant(name as keyof typeof ACTS),
  })),
);
const FILES = ['смета.txt', 'план.txt', 'фото.txt'];
const SERVER = ['takes', 'refuses', 'is not there', 'takes and says nothing', 'loses it'] as const;

/**
 * One number from 0 to 11 serves several purposes: what to pick in a window, which file to attach,
 * how long to wait and when to kill the program.
 */
const number = fc.nat(11);
const line = fc.constantFrom<Line>('fine', 'fine', 'lost', 'unreached', 'failing');
/**
 * Half of the steps have no trouble. Each record has a single key, so a step never combines two
 * kinds.
 */
const trouble = fc.oneof(
  { weight: 5, arbitrary: fc.constant({}) },
  { weight: 2, arbitrary: fc.record({ killAfter: number }) },
  { weight: 2, arbitrary: fc.record({ requests: fc.array(line, { maxLength: 8 }) }) },
  { weight: 1, arbitrary: fc.record({ server: fc.constantFrom(...SERVER) }) },
);
type Trouble = { killAfter?: number; requests?: Line[]; server?: (typeof SERVER)[number] };

/**
 * Without `size: 'max'`, fast-check would favour short arrays, and stories near 80 steps would
 * hardly occur.
 */
export const LETTER_STEPS = fc.array(
  fc.record({
    act,
    device: fc.nat(1),
    number,
    isPatient: fc.boolean(),
    trouble: trouble as fc.Arbitrary<Trouble>,
  }),
  { minLength: 10, maxLength: 80, size: 'max' },
);
type Steps = typeof LETTER_STEPS extends fc.Arbitrary<infer Value> ? Value : never;

/** A person writes on two computers, and much fails. Answers the person, with the faults that they found. */
export async function writeLetters(steps: Steps, folder: string) {
  // Only `Date` is faked. Real timers must go on, because `settle` waits for turns of the event
  // loop.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-10-05T10:00:00Z') });
  for (const name of FILES) await writeFile(join(folder, name), contentOf(name));
  const service = createSyncService();
  // Tells the person which texts the service still has to send.
  const person = createPerson(() =>
    sharedDrafts(service.user(EMAIL)).jobs.flatMap(({ state, message }) =>
      state === 'pending' || state === 'sending' ? message.text : [],
    ),
  );
  let server: (typeof SERVER)[number] = 'takes';

  function deliver(text: string, from: string, files: Parameters<typeof person.receive>[2]) {
    const now = server;
    // A fault applies to one delivery only; the next letter is taken normally unless a step sets
    // another fault.
    server = 'takes';
    // A silent server has the letter all the same. The sender gets the same uncertain result as
    // for a lost one, so only the person's record tells the two apart.
    if (now === 'takes' || now === 'takes and says nothing') person.receive(text, from, files);
    else person.note(`${from}: the mail server ${now}`);
    return now;
  }
  service.draftSettings.deliver = async ({ message }) => {
    const files = message.attachments.map(({ filename, contentBase64 }) => ({
      filename,
      content: Buffer.from(contentBase64, 'base64').toString(),
    }));
    const end = deliver(message.text, 'service', files);
    if (end === 'takes') return { state: 'sent', receipt: { rejectedCount: 0, sentCopySaved: true } };
    return { state: end === 'refuses' || end === 'is not there' ? 'rejected' : 'uncertain' };
  };
  const computers = ['first', 'second'].map((name) =>
    createWritingComputer(service, {
      name,
      async mailServer({ text = '', attachments = [] }) {
        const files = attachments.map(({ filename = '', content }) => ({ filename, content: `${content}` }));
        const end = deliver(text, name, files);
        if (end === 'refuses') throw new UserError('Сервер отклонил письмо.');
        if (end === 'is not there') throw new UnreachedServer('Нет связи.');
        if (end !== 'takes') throw new UnconfirmedDelivery('Сервер не подтвердил результат.');
        return { messageId: '<1@x>', accepted: [], rejected: [], sentCopySaved: true };
      },
    }),
  );

  const pass = async (minutes: number) => {
    // The clock must move first, or letters that fall due within these minutes would not be sent
    // in this pass.
    vi.setSystemTime(Date.now() + minutes * 60_000);
    await service.sendDueDrafts(service.user(EMAIL));
  };
  const settle = async () => {
    for (let turn = 0; turn < 20; turn += 1) await setImmediate();
  };

  async function take(step: keyof typeof ACTS, computer: WritingComputer, choice: number): Promise<void> {
    if (step === 'look') return person.look(computer);
    if (step === 'open') return person.open(computer, choice);
    // Squaring gives many short waits and a few long ones: 2 becomes 2 minutes, 6 becomes 18 and
    // 11 becomes 60.5.
    if (step === 'wait') return pass(choice ** 2 / 2);
    if (step === 'restart') return person.restart(computer);
    if (step === 'tick') {
      const { tick, death } = computer.program();
      // The tick of a killed program may never settle, so its death ends the wait too.
      return Promise.race([tick().catch(() => {}), death]);
    }
    if (step === 'line') {
      // The numbers 0, 3, 6 and 9 cut the line, the other eight restore it. This lasts beyond the
      // step, unlike `line.next`.
      computer.line.later = choice % 3 ? 'fine' : 'unreached';
      return void person.note(`${computer.name}: the line is ${computer.line.later}`);
    }
    if (step === 'take back') await person.takeBack(computer, choice);
    else {
      person.open(computer, choice);
      // The path must be set before the press, since the file dialog answers with it. For example,
      // 7 % 3 is 1, which chooses `план.txt`.
      computer.choose(join(folder, FILES[choice % FILES.length] ?? ''));
      await person.press(computer, step, choice);
    }
    // The window shows the new state of its computer at once.
    if (!person.isWriting(computer)) await person.look(computer);
  }

  for (const {
    act,
    device,
    number: choice,
    isPatient,
    trouble: { killAfter, requests = [], server: next },
  } of steps) {
    const computer = computers[device];
    if (!computer) continue;
    if (killAfter !== undefined) computer.program().killAfter(killAfter);
    // A copy, because the computer shifts requests off this list and would otherwise change the
    // generated step that fast-check may run again.
    computer.line.next = [...requests];
    server = next ?? 'takes';
    if (killAfter !== undefined || requests.length > 0 || next) {
      person.note(`(${computer.name}: kill after ${killAfter}, requests ${requests}, server ${next})`);
    }
    await take(act, computer, choice);
    // Without patience, the next step begins while work started by this one may still be running.
    if (isPatient) await settle();
    // Disarms a kill that did not happen, so that it can't strike in a later step.
    computer.program().killAfter(Number.POSITIVE_INFINITY);
  }

  // In the end everything is reached again, and what waits must leave.
  for (const computer of computers) {
    computer.line.next = [];
    computer.line.later = 'fine';
    server = 'takes';
    person.restart(computer);
  }
  // Twelve rounds of 20 minutes give waiting letters four simulated hours.
  for (let round = 0; round < 12; round += 1) {
    for (const computer of computers) {
      await person.look(computer);
      await settle();
      await computer.program().tick();
    }
    await pass(20);
  }
  await person.judge(computers);
  for (const computer of computers) computer.program().kill();
  return person;
}
