import { tmpdir } from 'node:os';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { needsLook } from '../../../shared/compose/scheduled-mail.ts';
import { UserError } from '../../../shared/user-error.ts';
import { createProfileInMemory, type ProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import { reconnect, refusalError, signIn } from '../../connected/cloud-mail-errors.ts';
import { rateLimited } from '../../gmail/gmail-errors.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { OutgoingMessage } from '../../mail/access/mail-access.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import { createDraftAttachmentStore } from '../drafts/draft-attachments.ts';
import { createLetterTurns } from '../drafts/letter-turns.ts';
import { createLocalDrafts } from '../drafts/local-drafts.ts';
import { createLetterAttachments } from '../sending/letter-attachments.ts';
import { createScheduledMail, doubtDueLetters } from './scheduled-mail.ts';

const HOUR = 3_600_000;
let store: ProfileInMemory;
let writesUntilFull: number;
let sent: string[];
let lastSent: OutgoingMessage;
let changes: string[];
let answer: (signal: AbortSignal | undefined) => Promise<{ rejected?: string[]; warning?: string }>;
let program: ReturnType<typeof start>;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'], now: Date.parse('2026-12-25T12:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  const account = testAccount({ email: 'anna@velmora.test', password: 'p' }, { host: 'localhost', port: 1 });
  const accounts = [account, { ...account, id: 'other' }];
  const drafts = ['a', 'b', 'c'].map((id) => testDraft(id, { subject: id }));
  drafts.push(testDraft('typo', { to: 'boris@example.org, vera' }));
  store = createProfileInMemory({ accounts, drafts });
  writesUntilFull = Number.POSITIVE_INFINITY;
  sent = [];
  changes = [];
  answer = async () => ({});
  program = start();
});

/** Starts the program anew with the profile of the last run. */
function start() {
  const mutate: typeof store.mutate = async (...change) => {
    if (writesUntilFull-- <= 0) throw new Error('disk full');
    return store.mutate(...change);
  };
  const turns = createLetterTurns();
  const profile = { load: store.load, mutate };
  const attachmentStore = createDraftAttachmentStore(tmpdir());
  const dialogs = { open: async () => [] };
  const localDrafts = createLocalDrafts({
    ...profile,
    turns,
    attachments: createLetterAttachments({ ...profile, dialogs, attachmentStore }),
    sendThere: async () => undefined,
    accountsChanged: () => {},
    mail: {
      readAttachments: async () => [],
      fileSentCopy: async () => {},
      async sendMessage(_, message, signal) {
        sent.push(message.subject);
        lastSent = message;
        return { messageId: '', accepted: [], rejected: [], sentCopySaved: true, ...(await answer(signal)) };
      },
    },
  });
  const changed = (accountId: string) => void changes.push(accountId);
  const schedule = createScheduledMail({
    load: store.load,
    mutate,
    localDrafts,
    turns,
    changed,
    firstAnswer: async () => {},
  });
  return {
    ...schedule,
    ...schedule.operations,
    stop: () => Promise.all([localDrafts.stop(), schedule.stop()]),
  };
}
const at = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
const pass = (hours: number) => void vi.setSystemTime(Date.now() + hours * HOUR);
const add = (id: string, hours: number) => program.scheduleDraft({ id, sendAt: at(hours) });
const states = async () =>
  (await program.listScheduledMail()).map(({ draftId, status }) => `${draftId} ${status}`);

test('scheduled letters are sent once at their time, the earliest first', async () => {
  await add('a', 3);
  await add('b', 2);
  await program.tick();
  pass(4);
  await Promise.all([program.tick(), program.tick()]);
  expect(sent).toEqual(['b']);
  await program.tick();
  await program.tick();
  expect(sent).toEqual(['b', 'a']);
  expect((await states()).sort()).toEqual(['a sent', 'b sent']);
  expect((await store.load()).drafts?.map(({ id }) => id)).toEqual(['c', 'typo']);
});

test('a scheduled letter is sent with its saved signature', async () => {
  const picture = { type: 'image', mimeType: 'image/png', alt: '' } as const;
  await store.mutate((profile) => {
    profile.drafts = [testDraft('a', { mailSignature: { blocks: [{ ...picture, imageKey: 'logo' }] } })];
    profile.draftSignatureImages = { logo: 'iVBORw0KGgo=' };
  });
  await add('a', 1);
  pass(2);
  await program.tick();
  expect(lastSent.mailSignature).toEqual({ blocks: [{ ...picture, content: 'iVBORw0KGgo=' }] });
});

test('a scheduled letter is sent after the program was ended just before sending it', async () => {
  await add('a', 1);
  pass(2);
  void program.tick();
  await program.stop();
  program = start();
  await program.tick();
  expect(sent).toEqual(['a']);
  expect(await states()).toEqual(['a sent']);
});

test("a due letter isn't sent automatically if the profile lost its latest change", async () => {
  await add('a', 1);
  await add('b', 3);
  pass(2);
  await store.mutate(doubtDueLetters);
  await program.tick();
  pass(2);
  await program.tick();
  expect(sent).toEqual(['b']);
  expect((await states()).sort()).toEqual(['a attention', 'b sent']);
});

test('a letter being sent when the program ended is never sent again automatically', async () => {
  await add('a', 1);
  pass(2);
  answer = () => new Promise(() => {});
  void program.tick();
  await expect.poll(() => sent).toEqual(['a']);
  expect(await states()).toEqual(['a sending']);
  await expect(program.cancelScheduledMail('a')).rejects.toThrow('Письмо отправляется');

  program = start();
  await program.tick();
  await program.tick();
  expect(sent).toEqual(['a']);
  // The page may still show the letter as waiting.
  await expect(program.cancelScheduledMail('a')).rejects.toMatchObject({ code: 'draft_conflict' });
  expect(await program.listScheduledMail()).toMatchObject([
    { status: 'attention', note: expect.stringContaining('Проверьте папку «Отправленные»') },
  ]);
  await program.cancelScheduledMail('a');
  expect((await store.load()).drafts).toHaveLength(4);
  await expect(add('a', 1)).rejects.toMatchObject({ code: 'mail_delivery_unconfirmed' });
});

test('a letter due while offline is sent once the connection is back, without delaying other mailboxes', async () => {
  await store.mutate(({ drafts = [] }) => {
    for (const draft of drafts) if (draft.id === 'b') draft.accountId = 'other';
  });
  await add('a', 1);
  await add('b', 2);
  pass(3);
  answer = async () => {
    if (sent.at(-1) === 'b') return {};
    throw new UnreachedServer('Сервер не найден.');
  };
  for (let ticks = 0; ticks < 4; ticks += 1) await program.tick();
  expect(sent).toEqual(['a', 'b']);
  const [late] = (await program.listScheduledMail()).filter(needsLook);
  expect(late).toMatchObject({
    ...{ draftId: 'a', status: 'pending' },
    note: 'Сервер не найден. Письмо уйдёт, когда появится связь.',
  });

  // The page is not notified of each try.
  pass(1 / 60);
  await program.tick();
  expect(sent).toEqual(['a', 'b', 'a']);
  expect(changes).toEqual(['anna', 'other']);
  answer = async () => ({});
  program.retryNow();
  await program.tick();
  expect(sent).toEqual(['a', 'b', 'a', 'a']);
  expect((await program.listScheduledMail()).filter(needsLook)).toEqual([]);
});

test('a letter still connecting when the program ends stays scheduled', async () => {
  await add('a', 1);
  pass(2);
  answer = (signal) =>
    new Promise((_, reject) => {
      signal?.addEventListener('abort', () => reject(new UnreachedServer('Сервер не ответил.')));
    });
  void program.tick();
  await expect.poll(() => sent).toEqual(['a']);
  const end = program.stop();
  vi.advanceTimersByTime(2_000);
  await end;
  answer = async () => ({});
  program = start();
  await program.tick();
  expect(await states()).toEqual(['a sent']);
});

test('thirty letters can be scheduled on this computer, and cancelled right after a start', async () => {
  const drafts = Array.from({ length: 30 }, (_, index) => testDraft(`${index}`));
  await store.mutate((profile) => {
    profile.drafts = [...drafts, testDraft('one more')];
  });
  for (const { id } of drafts) await add(id, 1);
  await expect(add('one more', 1)).rejects.toThrow('Достигнут лимит запланированных писем.');
  program = start();
  await program.cancelScheduledMail('0');
  await add('one more', 1);
});

test('a refused scheduled letter shows the reason', async () => {
  await add('a', 1);
  pass(2);
  answer = async () => {
    throw new Error('Адрес не существует.');
  };
  await program.tick();
  const [row] = await program.listScheduledMail();
  expect(row).toMatchObject({ status: 'attention', hasDraft: true });
  expect(row?.note).toMatch(/^Адрес не существует\. Проверьте/);
  await program.cancelScheduledMail('a');
  await add('a', 1);
});

test('a letter that its server refuses for now is tried again, and the later ones leave on time', async () => {
  await add('a', 1);
  await add('b', 2);
  pass(2);
  answer = async () => {
    if (sent.at(-1) === 'b') return {};
    throw new UserError('Получатель не принят.', { cause: { code: 'EENVELOPE', responseCode: 450 } });
  };
  for (let ticks = 0; ticks < 3; ticks += 1) await program.tick();
  expect(sent).toEqual(['a', 'b']);
  const [late] = (await program.listScheduledMail()).filter(needsLook);
  expect(late).toMatchObject({ draftId: 'a', status: 'pending', note: 'Получатель не принят.' });
  pass(1 / 3);
  await program.tick();
  expect(sent).toEqual(['a', 'b', 'a']);
  // The user has corrected the address.
  await program.cancelScheduledMail('a');
  await add('a', 1 / 60);
  pass(1 / 30);
  await program.tick();
  expect(sent).toEqual(['a', 'b', 'a', 'a']);
});

test('a sent letter needs a look if a recipient was refused, but not for a missing copy', async () => {
  await add('a', 1);
  await add('b', 2);
  pass(3);
  const results = [{ rejected: ['vera@example.org'] }, { warning: 'Копия не сохранена.' }];
  answer = async () => results.shift() ?? {};
  await program.tick();
  await program.tick();
  expect(await states()).toEqual(['b sent', 'a sent']);
  const marked = async () => (await program.listScheduledMail()).filter(needsLook);
  expect(await marked()).toMatchObject([
    { draftId: 'a', note: 'Почтовый сервер отклонил: vera@example.org.' },
  ]);
  await program.cancelScheduledMail('a');
  expect(await marked()).toEqual([]);
});

test('a letter refused because of the sign-in is sent as soon as the server accepts one', async () => {
  await add('a', 1);
  pass(2);
  answer = async () => {
    throw new UserError('Не удалось войти на SMTP-сервер.', { cause: { code: 'EAUTH', responseCode: 535 } });
  };
  await program.tick();
  expect(await program.listScheduledMail()).toMatchObject([
    { status: 'attention', note: expect.stringMatching(/вход в ящик/) },
  ]);
  answer = async () => ({});
  pass(1 / 6);
  await program.tick();
  expect(sent).toEqual(['a']);
  pass(1 / 6);
  await program.tick();
  expect(await states()).toEqual(['a sent']);
  expect(sent).toEqual(['a', 'a']);
});

test.each([
  { trouble: 'the gateway is busy', error: refusalError(503, 'mail_gateway_busy', 'gateway'), as: 'pending' },
  { trouble: 'Gmail has set a limit', error: rateLimited(), as: 'pending' },
  { trouble: 'the mailbox must be connected again', error: reconnect(), as: 'attention' },
  { trouble: 'the user is signed out', error: signIn(), as: 'attention' },
])('a letter of a connected mailbox leaves by itself after $trouble', async ({ error, as }) => {
  await add('a', 1);
  pass(2);
  answer = () => Promise.reject(error);
  await program.tick();
  expect(await states()).toEqual([`a ${as}`]);
  answer = async () => ({});
  pass(1 / 4);
  await program.tick();
  expect(await states()).toEqual(['a sent']);
});

test('a letter that may have left is never sent again, even if the server was busy', async () => {
  await add('a', 1);
  pass(2);
  answer = async () => {
    const cause = { responseCode: 421, message: 'Too busy' };
    throw new UnconfirmedDelivery('Сервер не подтвердил результат.', { cause });
  };
  await program.tick();
  expect(await program.listScheduledMail()).toMatchObject([
    { status: 'attention', note: 'Сервер не подтвердил результат.' },
  ]);
  pass(1);
  await program.tick();
  expect(sent).toEqual(['a']);
});

test('a letter that a busy server always refuses delays no others, and is tried ever more rarely', async () => {
  await add('a', 1);
  await add('b', 2);
  await add('c', 3.6);
  pass(3);
  let minute = 0;
  let leftAt = 0;
  answer = async () => {
    if (sent.at(-1) === 'c') leftAt = minute;
    if (sent.at(-1) !== 'a') return {};
    throw new UserError('Сервер занят.', { cause: { responseCode: 421 } });
  };
  for (; minute < 60; minute += 1) {
    await program.tick();
    pass(1 / 60);
  }
  expect(sent.slice(0, 2)).toEqual(['a', 'b']);
  expect(leftAt).toBe(36);
  expect(sent.length).toBeLessThan(10);
});

test.each([
  { what: 'its draft could be removed', writes: 0, status: 'attention' },
  { what: 'the schedule could note it', writes: 1, status: 'sent' },
])('a letter sent while the disk was full before $what is "$status" and sent only once', async (row) => {
  await add('a', 1);
  pass(2);
  answer = async () => {
    writesUntilFull = row.writes;
    return {};
  };
  await expect(program.tick()).rejects.toThrow('disk full');
  writesUntilFull = Number.POSITIVE_INFINITY;
  await program.tick();
  program = start();
  await program.tick();
  expect(sent).toEqual(['a']);
  expect(await states()).toEqual([`a ${row.status}`]);
});

test('a repeated request reschedules a letter once, and never overwrites another change', async () => {
  await add('a', 1);
  const move = { draftId: 'a', sendAt: at(5), scheduleRevision: 1 };
  await program.rescheduleScheduledMail(move);
  await program.rescheduleScheduledMail(move);
  const later = program.rescheduleScheduledMail({ ...move, sendAt: at(6) });
  await expect(later).rejects.toMatchObject({ code: 'draft_conflict' });
  expect(await program.listScheduledMail()).toMatchObject([{ sendAt: at(5), scheduleRevision: 2 }]);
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
