import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { SendMessageInput } from '../../../shared/compose/draft.ts';
import { needsLook } from '../../../shared/compose/scheduled-mail.ts';
import { createProfileInMemory, type ProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { createScheduledMail, doubtDueLetters } from './scheduled-mail.ts';

const HOUR = 3_600_000;
let store: ProfileInMemory;
let time: number;
let sent: string[];
let troubles: string[];
let stopping: AbortSignal;
let answer: () => Promise<{ rejected?: string[] }>;
let schedule: ReturnType<typeof createScheduledMail>;

beforeEach(() => {
  const drafts = ['a', 'b', 'c'].map((id) => ({ ...testDraft(id), to: 'boris@example.org' }));
  drafts.push({ ...testDraft('typo'), to: 'boris@example.org, vera' });
  store = createProfileInMemory({ drafts });
  time = Date.parse('2026-12-25T12:00:00Z');
  sent = [];
  troubles = [];
  answer = async () => ({});
  schedule = start();
});

/** As after a new start of the program: only the profile is left. */
const start = () =>
  createScheduledMail({
    load: store.load,
    mutate: store.mutate,
    async send({ draftId = '' }: SendMessageInput, { signal }) {
      stopping = signal;
      sent.push(draftId);
      return { messageId: '', accepted: [], rejected: [], sentCopySaved: true, ...(await answer()) };
    },
    senderDisplayName: () => undefined,
    isSending: () => false,
    describeError: (error) => (error as Error).message,
    onTrouble: ({ draftId }) => troubles.push(draftId),
    changed: () => {},
    now: () => time,
  });
const at = (hours: number) => new Date(time + hours * HOUR).toISOString();
const add = (id: string, hours: number) => schedule.operations.scheduleDraft({ id, sendAt: at(hours) });
const states = async () =>
  (await schedule.operations.listScheduledMail()).map(({ draftId, status }) => `${draftId} ${status}`);

test('letters leave when their time has come, the earliest first, each once', async () => {
  await add('a', 3);
  await add('b', 2);
  await schedule.tick();
  time += 4 * HOUR;
  await Promise.all([schedule.tick(), schedule.tick()]);
  expect(sent).toEqual(['b']);
  await schedule.tick();
  await schedule.tick();
  expect(sent).toEqual(['b', 'a']);
  expect((await states()).sort()).toEqual(['a sent', 'b sent']);
});

test('who ends the program while a letter is taken from the schedule finds it sent, not in doubt', async () => {
  await add('a', 1);
  time += 2 * HOUR;
  void schedule.tick();
  await schedule.stop();
  schedule = start();
  await schedule.tick();
  expect(await states()).toEqual(['a sent']);
});

test('a letter that was due when the profile lost its last change is not sent by itself', async () => {
  time = Date.now();
  await add('a', 1);
  await add('b', 3);
  time += 2 * HOUR;
  vi.useFakeTimers({ now: time, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await store.mutate(doubtDueLetters);
  await schedule.tick();
  time += 2 * HOUR;
  await schedule.tick();
  expect(sent).toEqual(['b']);
  expect((await states()).sort()).toEqual(['a attention', 'b sent']);
});

test('a letter that was on its way when the program ended is never sent by itself again', async () => {
  await add('a', 1);
  time += 2 * HOUR;
  answer = () => new Promise(() => {});
  void schedule.tick();
  await expect.poll(() => sent).toEqual(['a']);
  schedule = start();
  await schedule.tick();
  expect(sent).toEqual(['a']);
  expect(await schedule.operations.listScheduledMail()).toMatchObject([
    { status: 'attention', note: expect.stringContaining('Проверьте папку «Отправленные»') },
  ]);
  schedule = start();
  await schedule.tick();
  expect(troubles).toEqual(['a']);
  // The list on the screen may still show it as waiting.
  await expect(schedule.cancelScheduledMail('a')).rejects.toMatchObject({
    code: 'draft_conflict',
  });
  await schedule.operations.listScheduledMail();
  await schedule.cancelScheduledMail('a');
  expect((await store.load()).drafts).toHaveLength(4);
});

test('a letter that falls due without a connection leaves once the line is back, and holds up no other mailbox', async () => {
  await add('a', 1);
  await add('b', 2);
  await store.mutate(({ scheduledMail = [] }) => {
    for (const item of scheduledMail) if (item.draftId === 'b') item.accountId = 'other';
  });
  time += 3 * HOUR;
  schedule = start();
  answer = async () => {
    if (sent.at(-1) === 'b') return {};
    throw new UnreachedServer('Сервер не найден.');
  };
  for (let ticks = 0; ticks < 4; ticks += 1) await schedule.tick();
  expect(sent).toEqual(['a', 'b']);
  const [late] = (await schedule.operations.listScheduledMail()).filter(needsLook);
  expect(late).toMatchObject({
    ...{ draftId: 'a', status: 'pending' },
    note: 'Сервер не найден. Письмо уйдёт, когда появится связь.',
  });

  answer = async () => ({});
  // The clock was set back meanwhile.
  time -= HOUR;
  await schedule.tick();
  expect(sent).toEqual(['a', 'b', 'a']);
  expect((await schedule.operations.listScheduledMail()).filter(needsLook)).toEqual([]);
  expect(troubles).toEqual([]);
});

test('who ends the program while a letter looks for its server finds it waiting, not in doubt', async () => {
  await add('a', 1);
  time += 2 * HOUR;
  answer = () =>
    new Promise((_, reject) => {
      stopping.addEventListener('abort', () => reject(new UnreachedServer('Сервер не ответил.')));
    });
  void schedule.tick();
  await expect.poll(() => sent).toEqual(['a']);
  await schedule.stop();
  answer = async () => ({});
  schedule = start();
  await schedule.tick();
  expect(await states()).toEqual(['a sent']);
});

test('a letter that may have left already is scheduled again only by somebody who was told', async () => {
  await store.mutate(({ drafts }) => {
    if (drafts?.[0]) drafts[0].sendingSince = at(-1);
  });
  await expect(add('a', 1)).rejects.toMatchObject({ code: 'mail_delivery_unconfirmed' });
  expect(await states()).toEqual([]);
  const repeated = { id: 'a', sendAt: at(1), isRepeated: true };
  const { draftId } = (await schedule.operations.scheduleDraft(repeated)) ?? {};
  // What is left of the doubt, or a copy among the sent ones, would hold the letter back at its time.
  expect(draftId).not.toBe('a');
  const [draft] = (await store.load()).drafts ?? [];
  expect(draft).toMatchObject({ id: draftId });
  expect(draft).not.toHaveProperty('sendingSince');
});

test('a refused letter comes back with the reason, and a settling that fails is no reason to send again', async () => {
  await add('a', 1);
  await add('b', 2);
  time += 3 * HOUR;
  answer = async () => {
    throw new Error('Адрес не существует.');
  };
  await schedule.tick();
  expect(
    (await schedule.operations.listScheduledMail()).find(({ draftId }) => draftId === 'a')?.note,
  ).toMatch(/^Адрес не существует\. Проверьте/);
  answer = async () => {
    store.failure = new Error('disk full');
    return {};
  };
  await expect(schedule.tick()).rejects.toThrow('disk full');
  await schedule.tick();
  expect(sent).toEqual(['a', 'b']);
  expect(await states()).toEqual(['b attention', 'a attention']);
  expect(troubles).toEqual(['a', 'b']);
});

test('a time is moved once, however often the same request comes, and not over somebody else’s change', async () => {
  await add('a', 1);
  const move = { draftId: 'a', sendAt: at(5), scheduleRevision: 1 };
  await schedule.operations.rescheduleScheduledMail(move);
  await schedule.operations.rescheduleScheduledMail(move);
  await expect(schedule.operations.rescheduleScheduledMail({ ...move, sendAt: at(6) })).rejects.toMatchObject(
    { code: 'draft_conflict' },
  );
  expect(await schedule.operations.listScheduledMail()).toMatchObject([
    { sendAt: at(5), scheduleRevision: 2 },
  ]);
});

test.each([
  { id: 'a', hours: 0, message: 'в течение ближайшего года' },
  { id: 'a', hours: 366 * 24 + 1, message: 'в течение ближайшего года' },
  { id: 'none', hours: 1, message: 'Сохраните черновик' },
  { id: 'typo', hours: 1, message: 'Укажите корректный email' },
])('$id in $hours hours is refused: $message', async ({ id, hours, message }) => {
  await expect(add(id, hours)).rejects.toThrow(message);
  expect(await states()).toEqual([]);
});
