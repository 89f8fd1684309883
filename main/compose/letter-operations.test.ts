import '../../tests/quick-pass-phrases.ts';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { needsLook } from '../../shared/compose/scheduled-mail.ts';
import { altered, lost, refused, unreachable } from '../../tests/stand-ins/plays.ts';
import { sharedDrafts } from '../../tests/sync-service/draft-records.ts';
import { testAccount } from '../../tests/test-account.ts';
import { type Computer, MAILBOXES } from '../../tests/writing/computer.ts';
import type { ArrivedLetter } from '../../tests/writing/mail-servers.ts';
import { createWorld, FILES, type World } from '../../tests/writing/world.ts';
import { publicDrafts } from './drafts/stored-draft.ts';

/*
 * How the operations on shared drafts answer the page. tests/writing/letters.test.ts tests the whole way of a letter.
 */

const HOUR = 60 * 60_000;
const letter = { accountId: 'S', to: 'boris@example.org', subject: 'Смета', text: 'Тайна' };
const newLetter = { ...letter, shared: true, revision: 0 };
const conflict = { code: 'draft_conflict' };

let world: World;
let arrived: ArrivedLetter[];

beforeEach(async () => {
  arrived = [];
  world = await createWorld((one) => void arrived.push(one));
  onTestFinished(world.end);
});

/** Advances the fake clock until the called operation has ended. */
function inQuickTime<Operations extends object>(operations: Operations): Operations {
  const entries = Object.entries(operations).map(([name, operation]) => [
    name,
    (...input: unknown[]) => world.time.until(operation(...input)),
  ]);
  return Object.fromEntries(entries);
}

/** Returns the operations of a computer as its page calls them. */
function at(computer: Computer) {
  const { operations, state, disconnect, signOut } = computer.program();
  const calls = inQuickTime({ ...operations, state, disconnect, signOut });
  return {
    ...computer,
    ...calls,
    async attach(path = '') {
      computer.choose(path);
      return (await calls.selectAttachments()).map(({ id }) => id);
    },
    /** Returns the drafts of this computer, followed by the shared ones. */
    async drafts() {
      const { drafts } = await calls.state();
      return [...publicDrafts(await computer.profile.load()), ...drafts];
    },
  };
}
const buy = (name: string) => at(world.buyComputer(name));
type Seat = ReturnType<typeof at>;

/** Plays an open window, which asks for the state now and then. */
async function watch(computer: Seat, minutes = 1) {
  for (const passing of [minutes, 1]) {
    await computer.state();
    await world.time.pass(passing);
  }
  return computer.state();
}
/** Lets the service carry out its next request of this kind, and breaks the line before the answer. */
const breakAfter = (route: string, { line }: Seat) =>
  world.service.next(route, (answer, path) => {
    line.later = 'unreached';
    return lost(answer, path);
  });
const textsOf = async ({ drafts }: Seat) => (await drafts()).map(({ text }) => text).toSorted();
const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();

test('a letter can be continued on another computer with its signature and is sent once', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const mailSignature = {
    blocks: [{ type: 'text' as const, text: 'С уважением, Анна', style: 'normal' as const }],
  };
  const { id } = await a.saveDraft({ ...newLetter, mailSignature });
  expect((await b.state()).drafts).toMatchObject([{ id, text: 'Тайна', mailSignature }]);
  const sending = { ...letter, draftId: id, revision: 1 };
  await b.sendMessage(sending);
  expect(await b.drafts()).toEqual([]);
  expect(await b.getComposePreferences('S')).toMatchObject({ recipients: [letter.to] });
  // The second computer learns that the letter has left.
  expect(await a.sendMessage(sending)).toMatchObject({ warning: 'Письмо отправлено.' });
  expect(arrived).toHaveLength(1);
  expect(world.service.malformed).toEqual([]);
});

test('text typed while a forwarded file is loading is saved at once and sent with the file', async () => {
  const a = buy('A');
  await a.state();
  a.line.later = 'slow';
  const id = crypto.randomUUID();
  const forward = { source: { accountId: 'S', folder: 'INBOX', uid: 1, uidValidity: '1' }, indices: [0] };
  const { attachments } = await a.saveDraft({ ...newLetter, id, forward });
  const edit = { ...letter, text: 'Дописано', attachmentIds: attachments.map((file) => file.id) };
  await a.saveDraft({ ...edit, id });
  expect(publicDrafts(await a.profile.load())).toMatchObject([{ id, text: 'Дописано' }]);
  await a.sendMessage({ ...edit, draftId: id });
  a.line.later = 'fine';
  expect(await a.drafts()).toEqual([]);
  expect(arrived).toMatchObject([{ text: 'Дописано', files: [{ filename: 'план.txt', content: 'plan' }] }]);
});

test("a letter isn't sent if its attachment was deleted on another computer", async () => {
  const [a, b] = [buy('A'), buy('B')];
  const attachmentIds = await a.attach(FILES[0]);
  const { id } = await a.saveDraft({ ...newLetter, attachmentIds });
  await a.state();
  a.line.later = 'unreached';
  await a.saveDraft({ ...newLetter, id, revision: 1, text: 'В поезде', attachmentIds });
  await b.deleteDraft({ id, revision: 1 });
  a.line.later = 'fine';
  await world.time.pass(1);
  const sending = a.sendMessage({ ...letter, draftId: id, attachmentIds, isRepeated: true });
  await expect(sending).rejects.toThrow('прикрепите заново');
  await expect(a.scheduleDraft({ id, sendAt: inHours(1) })).rejects.toThrow('прикрепите заново');
  expect(await a.drafts()).toMatchObject([{ text: 'В поезде', attachments: [{ filename: 'смета.txt' }] }]);
});

test('text typed after the session was ended elsewhere is saved on this computer', async () => {
  const a = buy('A');
  const attachmentIds = await a.attach(FILES[0]);
  const { id } = await a.saveDraft({ ...newLetter, attachmentIds });
  await a.state();
  world.service.always('*', refused(401));
  await a.saveDraft({ ...newLetter, id, revision: 1, text: 'Дописано', attachmentIds });
  await a.saveDraft({ ...letter, id, text: 'Готово', attachmentIds });
  expect(await a.drafts()).toMatchObject([{ id, text: 'Готово', attachments: [{ id: attachmentIds[0] }] }]);
  await a.deleteDraft(id);
  expect(await a.drafts()).toEqual([]);
});

test('the service gets clean addresses without separators and invisible characters', async () => {
  const a = buy('A');
  const to = 'boris@example.org; \u200evera@example.org;';
  for (const subject of ['Сейчас', 'Позже']) {
    const { id } = await a.saveDraft({ ...newLetter, to, subject });
    if (subject === 'Сейчас') await a.sendMessage({ ...letter, to, subject, draftId: id, revision: 1 });
    else await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  }
  await watch(a, 90);
  expect(arrived).toHaveLength(2);
  expect(world.service.malformed).toEqual([]);
});

test.each([
  { copied: 'copied after its save was refused', isRefused: true },
  { copied: 'copied at once', isRefused: false },
])(
  'text added to a letter that another device has sent, $copied, is sent only after a question',
  async ({ isRefused }) => {
    const [a, b] = [buy('A'), buy('B')];
    const { id } = await a.saveDraft(newLetter);
    await a.state();
    const seen = { ...newLetter, id, revision: 1 };
    await b.sendMessage({ ...letter, draftId: id, revision: 1 });
    for (const act of [
      a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 }),
      a.deleteDraft({ id, revision: 1 }),
    ]) {
      await expect(act).rejects.toMatchObject({ code: 'draft_sent' });
    }
    if (isRefused) await expect(a.saveDraft({ ...seen, text: 'Дописано' })).rejects.toMatchObject(conflict);
    const copy = { ...newLetter, text: 'Дописано', copyFrom: { id, revision: 1 } };
    const own = await a.saveDraft({ ...copy, id: crypto.randomUUID() });
    const sending = { ...letter, text: 'Дописано', draftId: own.id };
    await expect(a.sendMessage(sending)).rejects.toMatchObject({ code: 'mail_delivery_unconfirmed' });
    await a.sendMessage({ ...sending, isRepeated: true });
    expect(arrived.map(({ text }) => text)).toEqual(['Тайна', 'Дописано']);
  },
);

test('a refused text is one separate letter, and the user can remove exactly that', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await b.state();
  await b.saveDraft({ ...newLetter, id, revision: 1, text: 'Там' });
  const seen = { ...newLetter, text: 'Здесь' };
  await expect(a.saveDraft({ ...seen, id, revision: 1 })).rejects.toMatchObject(conflict);
  expect(await textsOf(a)).toEqual(['Здесь', 'Там']);
  const copy = await a.saveDraft({ ...seen, id: crypto.randomUUID(), copyFrom: { id, revision: 1 } });
  expect(await textsOf(a)).toEqual(['Здесь', 'Там']);
  await a.deleteDraft(copy.revision ? { id: copy.id, revision: copy.revision } : copy.id);
  await watch(a);
  expect(await textsOf(a)).toEqual(['Там']);
});

test("a sent letter is reported as sent even if the service's answer is incomplete", async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  world.service.next('POST /v1/shared-drafts/{id}/send', altered({ result: { sentCopySaved: true } }));
  expect(await a.sendMessage({ ...letter, draftId: id, revision: 1 })).toMatchObject({ rejected: [] });
});

test('a letter from a mailbox that must be reconnected is refused with that reason and stays a draft', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await b.disconnect('S');
  const sending = a.sendMessage({ ...letter, draftId: id, revision: 1 });
  await expect(sending).rejects.toThrow('Почта требует повторного подключения.');
  expect(await a.drafts()).toMatchObject([{ id }]);
});

test.each([
  { status: 404, enabled: false, count: 0, error: undefined },
  { status: 500, enabled: true, count: 1, error: 'Не удалось обновить общие черновики. Повторите попытку.' },
])('a list that is answered with $status', async ({ status, enabled, count, error }) => {
  const a = buy('A');
  await a.saveDraft(newLetter);
  world.service.next('GET /v1/shared-drafts', refused(status));
  const state = await a.state();
  expect([state.enabled, state.drafts.length, state.error]).toEqual([enabled, count, error]);
});

test('a letter is listed once, even if the service returns it twice or incompletely', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  const told = sharedDrafts(world.user).drafts.get(id);
  const drafts = [told, { ...told, updatedAt: undefined }];
  const job = { draftId: id, connectionId: 'S', operationId: 'x', sendAt: inHours(1), state: 'pending' };
  world.service.next('GET /v1/shared-drafts', altered({ drafts }));
  world.service.next('GET /v1/shared-drafts/schedule', altered({ schedules: [{ ...job, receipt: null }] }));
  expect(await a.state()).toMatchObject({ drafts: [{ id }], schedules: [{ draftId: id }] });
});

test("a letter isn't sent if the service returns another one in its place", async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  const other = await a.saveDraft({ ...newLetter, text: 'Не для Бориса' });
  const draft = sharedDrafts(world.user).drafts.get(other.id);
  world.service.next('GET /v1/shared-drafts/{id}', altered({ draft }));
  await expect(a.sendMessage({ ...letter, draftId: id, revision: 1 })).rejects.toThrow();
  expect(arrived).toEqual([]);
});

test('after the service was restored from a backup, only the text shown to the user can be sent', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft({ ...newLetter, text: 'Старое' });
  const drafts = structuredClone(sharedDrafts(world.user).drafts);
  await a.saveDraft({ ...newLetter, id, revision: 1 });
  Object.assign(sharedDrafts(world.user), { drafts });
  await b.state();
  await b.saveDraft({ ...newLetter, id, revision: 1, text: 'Не дописано' });
  await expect(a.sendMessage({ ...letter, draftId: id, revision: 2 })).rejects.toMatchObject(conflict);
  expect(arrived).toEqual([]);
});

test('uploading a letter to a full service is retried less and less often', async () => {
  const a = buy('A');
  const attachmentIds = await a.attach(FILES[0]);
  const route = 'PUT /v1/shared-drafts/{id}';
  await a.state();
  a.line.later = 'unreached';
  await a.saveDraft({ ...newLetter, attachmentIds });
  a.line.later = 'fine';
  world.service.always(route, refused(413, { error: 'draft_quota_exceeded' }));
  for (let minute = 0; minute < 60; minute += 1) await world.time.pass(1);
  expect(world.service.requests.filter((request) => request.route === route).length).toBeLessThan(12);
  expect(await a.drafts()).toMatchObject([{ text: 'Тайна' }]);
});

test('a letter that a full service refuses is kept on this computer, and the page says that it has not moved', async () => {
  const a = buy('A');
  world.service.draftSettings.isFull = true;
  expect(await a.saveDraft(newLetter)).toMatchObject({ isOnItsWay: true });
  expect(publicDrafts(await a.profile.load())).toMatchObject([{ text: 'Тайна' }]);
  expect((await watch(a)).error).toContain('пока не перенесены');
  world.service.draftSettings.isFull = false;
  expect((await watch(a, 5)).drafts).toMatchObject([{ text: 'Тайна', shared: true }]);
});

test('sending ends with an error if the service claims that every new id exists', async () => {
  const a = buy('A');
  await a.state();
  a.line.later = 'unreached';
  const { id } = await a.saveDraft(newLetter);
  a.line.later = 'fine';
  world.service.always('GET /v1/shared-drafts/{id}', (_, path) =>
    Response.json({ draft: { id: path.split('/').at(-1), connectionId: 'x', revision: 7, state: 'draft' } }),
  );
  await expect(a.sendMessage({ ...letter, draftId: id })).rejects.toMatchObject(conflict);
  expect(await textsOf(a)).toEqual(['Тайна']);
});

test("the page doesn't wait for a slow list of drafts and is notified when it arrives", async () => {
  const a = buy('A');
  a.line.later = 'slow';
  expect(await a.state()).toMatchObject({ enabled: false, ids: [] });
  expect(a.news()).toBe(0);
  a.line.later = 'fine';
  await world.time.pass(1);
  expect(a.news()).toBe(1);
  expect(await a.state()).toMatchObject({ enabled: true, ids: ['S', 'T'] });
  // Each notice makes the page ask again, which must come to an end.
  const asked = world.service.requests.length;
  await a.state();
  await world.time.settle();
  expect([a.news(), world.service.requests.length]).toEqual([1, asked]);
});

test("drafts of other computers appear even if this computer's clock was set back", async () => {
  const [a, b] = [buy('A'), buy('B')];
  await a.state();
  await b.saveDraft(newLetter);
  vi.setSystemTime(Date.now() - HOUR);
  expect((await a.state()).drafts).toHaveLength(1);
});

test("a draft encrypted with another key can't be overwritten but can be deleted, and hides no other", async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await a.saveDraft({ ...newLetter, text: 'Читается' });
  const sealed = sharedDrafts(world.user).drafts.get(id);
  if (sealed) sealed.ciphertext = Buffer.alloc(100, 1).toString('base64');
  const { drafts } = await b.state();
  expect(drafts.map(({ text }) => text).toSorted()).toEqual(['', 'Читается']);
  expect(drafts.find((draft) => draft.id === id)?.subject).toContain('Не удалось расшифровать');
  const saving = b.saveDraft({ ...newLetter, id, text: 'Поверх', revision: 1 });
  await expect(saving).rejects.toThrow('Не удалось расшифровать');
  await b.deleteDraft({ id, revision: 1 });
  expect(await textsOf(b)).toEqual(['Читается']);
});

test("a sent or deleted letter can't be opened any more, and is sent once however often one presses", async () => {
  const [a, b] = [buy('A'), buy('B')];
  const sent = await a.saveDraft(newLetter);
  const deleted = await a.saveDraft(newLetter);
  const sending = { ...letter, draftId: sent.id, revision: 1 };
  const [, again] = await Promise.all([a.sendMessage(sending), a.sendMessage(sending)]);
  expect([again.warning, arrived.length]).toEqual(['Письмо отправлено.', 1]);
  await a.deleteDraft({ id: deleted.id, revision: 1 });
  for (const { id } of [sent, deleted]) expect(await b.getSharedDraft(id)).toBeUndefined();
});

test('the recipients of a scheduled letter are suggested later, even if it was opened just after it was sent', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, revision: 1, sendAt: inHours(1) });
  await a.state();
  await world.time.pass(90);
  expect(await a.getSharedDraft(id)).toBeUndefined();
  await watch(a);
  expect(await a.getComposePreferences('S')).toMatchObject({ recipients: [letter.to] });
});

test('the attachments of a copied letter are kept when the original is deleted', async () => {
  const a = buy('A');
  const attachmentIds = await a.attach(FILES[0]);
  const { id } = await a.saveDraft({ ...newLetter, attachmentIds });
  const copyFrom = { id, revision: 1 };
  const copy = await a.saveDraft({ ...newLetter, id: crypto.randomUUID(), attachmentIds, copyFrom });
  expect(copy.attachments).toMatchObject([{ filename: 'смета.txt' }]);
  const copiedIds = copy.attachments.map((file) => file.id);
  expect(copiedIds).not.toEqual(attachmentIds);
  await a.deleteDraft({ id, revision: 1 });
  await a.sendMessage({ ...letter, draftId: copy.id, revision: 1, attachmentIds: copiedIds });
  expect(arrived).toMatchObject([{ files: [{ filename: 'смета.txt' }] }]);
});

test('while signed out, local drafts work and the service gets no requests', async () => {
  const a = buy('A');
  await a.signOut();
  world.service.requests.length = 0;
  expect(await a.state()).toMatchObject({ enabled: false, ids: [], drafts: [] });
  const { id } = await a.saveDraft(letter);
  await a.saveDraft({ ...newLetter, text: 'Новое' });
  await a.deleteDraft(id);
  expect(await textsOf(a)).toEqual(['Новое']);
  expect(world.service.requests).toEqual([]);
});

test('a letter scheduled on one computer can be rescheduled and cancelled on another', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const unfinished = await a.saveDraft({ ...newLetter, to: 'boris@example' });
  const early = a.scheduleDraft({ id: unfinished.id, sendAt: inHours(1), revision: 1 });
  await expect(early).rejects.toThrow('Укажите корректный email');
  expect(await a.drafts()).toMatchObject([{ id: unfinished.id, shared: true }]);
  await a.deleteDraft({ id: unfinished.id, revision: 1 });

  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  const [row] = await a.listScheduledMail();
  expect(row).toMatchObject({ draftId: id, subject: 'Смета', status: 'pending', accountId: 'S' });
  expect(await a.drafts()).toMatchObject([{ id, sharedScheduled: true }]);
  const { operationId = '', scheduleRevision = 0 } = row ?? {};
  const seen = { draftId: id, operationId, revision: 1, scheduleRevision };
  const sendAt = inHours(5);
  await b.rescheduleScheduledMail({ ...seen, sendAt });
  await expect(a.rescheduleScheduledMail({ ...seen, sendAt: inHours(2) })).rejects.toMatchObject(conflict);
  await expect(a.cancelScheduledMail(seen)).rejects.toMatchObject(conflict);
  expect(await a.listScheduledMail()).toMatchObject([{ sendAt }]);
  await a.cancelScheduledMail({ ...seen, scheduleRevision: scheduleRevision + 1 });
  expect(await b.drafts()).toMatchObject([{ id, revision: 1 }]);
});

test('a mailbox is disconnected only after its drafts are saved here, and scheduled letters wait for the user', async () => {
  const [a, b] = [buy('A'), buy('B')];
  await a.saveDraft(newLetter);
  const { id } = await a.saveDraft({ ...newLetter, text: 'Позже' });
  await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  const answerAgain = world.service.always('GET /v1/shared-drafts', unreachable());
  await expect(b.disconnect('S')).rejects.toThrow();
  answerAgain();
  await b.disconnect('S');
  expect(await textsOf(b)).toEqual(['Позже', 'Тайна']);
  const schedule = await b.listScheduledMail();
  expect(schedule.map(({ draftId, status }) => [draftId, status])).toEqual([[id, 'attention']]);
  await watch(a, 10);
  expect(await textsOf(a)).toEqual(['Позже', 'Тайна']);
});

test('a mailbox can be disconnected although none of its letters can be opened here', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  const sealed = sharedDrafts(world.user).drafts.get(id);
  if (sealed) sealed.ciphertext = Buffer.alloc(100, 1).toString('base64');
  await b.disconnect('S');
  const { accounts } = await b.profile.load();
  expect(accounts.find((account) => account.id === 'S')?.cloudConnection?.status).toBe('disconnected');
});

test("a letter edited elsewhere while it is being scheduled isn't duplicated", async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await b.state();
  world.service.next('POST /v1/shared-drafts/{id}/schedule', async (answer) => {
    await b.saveDraft({ ...newLetter, id, text: 'Дописано там', revision: 1 });
    return answer();
  });
  await expect(a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 })).rejects.toMatchObject(conflict);
  expect(await textsOf(a)).toEqual(['Дописано там']);
});

test("if the service can't schedule letters, a message says so and the draft stays", async () => {
  world.service.draftSettings.managedImapScheduling = false;
  const a = buy('A');
  const { id } = await a.saveDraft({ ...newLetter, to: '' });
  const scheduling = a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  await expect(scheduling).rejects.toThrow('Отправка по расписанию недоступна на этом сервере.');
  expect(await a.drafts()).toMatchObject([{ id, shared: true }]);
});

test('a letter that the service has sent keeps its subject, also on a computer that was off then', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  await a.state();
  a.restart();
  await world.time.pass(90);
  expect(await at(a).listScheduledMail()).toMatchObject([{ status: 'sent', subject: 'Смета' }]);
  expect(arrived).toHaveLength(1);
});

test('a refused scheduled letter no longer needs attention once it is sent by hand', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  world.servers.mood = 'refuses';
  await world.time.pass(90);
  const needLook = async () => (await a.listScheduledMail()).filter(needsLook).length;
  expect(await needLook()).toBe(1);
  await a.sendMessage({ ...letter, draftId: id, revision: 1 });
  expect(await needLook()).toBe(0);
});

test('a letter that the service could not send to everybody says so, without a lasting mark', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  await watch(a, 90);
  const [job] = sharedDrafts(world.user).jobs;
  if (job) job.receipt = { rejectedCount: 1, sentCopySaved: true };
  await watch(a);
  const rows = await a.listScheduledMail();
  expect(rows).toMatchObject([{ note: 'Отклонено получателей: 1.', hasRefusedRecipients: true }]);
  expect(rows.filter(needsLook)).toEqual([]);
});

test('a letter counts as scheduled only once the service has it, even if its answer was lost', async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  a.line.later = 'unreached';
  const scheduling = { id, sendAt: inHours(1), revision: 1 };
  await expect(a.scheduleDraft(scheduling)).rejects.toThrow('Не удалось подключиться');
  // The text typed offline is still here.
  const typed = await a.saveDraft({ ...newLetter, id, revision: 1, text: 'В поезде' });
  await expect(a.scheduleDraft({ id: typed.id, sendAt: inHours(1) })).rejects.toThrow(
    'Не удалось подключиться',
  );
  expect(await a.listScheduledMail()).toEqual([]);
  a.line.later = 'fine';
  world.service.next('POST /v1/shared-drafts/{id}/schedule', lost);
  await a.scheduleDraft({ id: typed.id, sendAt: inHours(1) });
  expect(await a.listScheduledMail()).toMatchObject([{ shared: true, status: 'pending' }]);
  await watch(a, 90);
  expect(arrived.map(({ text }) => text)).toEqual(['В поезде']);
});

test("an older profile doesn't send letters again that the service has sent", async () => {
  const a = buy('A');
  const { id } = await keepsNone(() => a.saveDraft(letter));
  await a.scheduleDraft({ id, sendAt: inHours(1) });
  const { document, files } = await a.backUp();
  const login = { email: MAILBOXES.S, password: 'x' };
  const own = { ...testAccount(login, { host: 'mail.example.org', port: 993 }), id: 'S' };
  const accounts = document.accounts.map((account) => (account.id === 'S' ? own : account));
  await watch(a, 90);
  expect(arrived).toHaveLength(1);
  await a.restore({ document: { ...document, accounts }, files });
  const again = at(a);
  await watch(again, 5);
  expect(arrived).toHaveLength(1);
  expect(await again.listScheduledMail()).toMatchObject([{ status: 'attention', hasDraft: true }]);
});

test("a scheduled letter whose move to the service is unconfirmed can't be cancelled here and is sent once", async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(letter);
  breakAfter('POST /v1/shared-drafts/{id}/schedule', a);
  await a.scheduleDraft({ id, sendAt: inHours(1) });
  await watch(a);
  expect(await a.listScheduledMail()).toMatchObject([{ draftId: id, transferPending: true }]);
  await expect(a.cancelScheduledMail(id)).rejects.toThrow('Письмо переносится');
  a.line.later = 'fine';
  await watch(a);
  expect(await a.listScheduledMail()).toMatchObject([{ shared: true, status: 'pending' }]);
  await expect(a.cancelScheduledMail(id)).rejects.toMatchObject(conflict);
  await watch(a, 90);
  expect(arrived).toHaveLength(1);
  expect(await a.getComposePreferences('S')).toMatchObject({ recipients: [letter.to] });
});

test('a letter scheduled before its mailbox was connected for all devices leaves with the sender name', async () => {
  const a = buy('A');
  const { accounts } = await a.profile.load();
  const login = { email: MAILBOXES.S, password: 'x' };
  const own = { ...testAccount(login, { host: 'mail.example.org', port: 993 }), id: 'S' };
  const { displayName } = own;
  const changeAccount = (change: (account: MailAccount) => MailAccount) =>
    a.profile.mutate((profile) => {
      profile.accounts = accounts.map((account) => (account.id === 'S' ? change(account) : account));
    });
  a.line.later = 'unreached';
  await changeAccount(() => own);
  const { id } = await a.saveDraft(letter);
  await a.scheduleDraft({ id, sendAt: inHours(1) });
  await changeAccount((account) => ({ ...account, displayName }));
  a.line.later = 'fine';
  await watch(a);
  expect(await a.listScheduledMail()).toMatchObject([{ shared: true, status: 'pending' }]);
  await watch(a, 90);
  expect(world.service.sentMail).toMatchObject([{ message: { displayName } }]);
});

test.each([
  {
    what: 'the service refuses it',
    route: 'PUT /v1/shared-drafts/{id}',
    play: refused(413, { error: 'draft_quota_exceeded' }),
    minutes: 1,
  },
  {
    what: 'its time has passed without an answer',
    route: 'POST /v1/shared-drafts/{id}/schedule',
    play: unreachable(),
    minutes: 180,
  },
])(
  "a scheduled letter that can't move to the service needs the user's attention: $what",
  async ({ route, play, minutes }) => {
    const a = buy('A');
    const { id } = await keepsNone(() => a.saveDraft(letter));
    await a.scheduleDraft({ id, sendAt: inHours(1) });
    world.service.always(route, play);
    await watch(a, minutes);
    const [row] = await a.listScheduledMail();
    expect(row).toMatchObject({ status: 'attention', note: expect.stringContaining('требует проверки') });
    await a.cancelScheduledMail(id);
    expect(await a.drafts()).toMatchObject([{ id }]);
  },
);

/** Runs `work` while the service keeps no drafts, so that new ones begin on this computer. */
async function keepsNone<Result>(work: () => Promise<Result>): Promise<Result> {
  const keepAgain = world.service.always('GET /v1/shared-drafts', refused(404));
  const result = await work();
  keepAgain();
  return result;
}

test('local drafts move to the service as soon as possible and can be restored', async () => {
  const a = buy('A');
  const attachmentIds = await a.attach(FILES[0]);
  const { id } = await keepsNone(async () => {
    await a.state();
    return a.saveDraft({ ...letter, attachmentIds });
  });
  // A pause must not be shown as an error.
  world.service.draftSettings.migrationPaused = true;
  expect((await watch(a)).error).toBeUndefined();
  expect(await a.drafts()).toMatchObject([{ id }]);
  world.service.draftSettings.migrationPaused = false;
  world.service.always('PUT /v1/shared-drafts/{id}', refused(500));
  expect((await watch(a)).error).toContain('Некоторые локальные черновики пока не перенесены.');
  world.service.always('PUT /v1/shared-drafts/{id}', (answer) => answer());
  const told = a.news();
  await watch(a);
  expect(a.news()).toBeGreaterThan(told);
  expect(await a.drafts()).toMatchObject([
    { text: 'Тайна', shared: true, attachments: [{ filename: 'смета.txt' }] },
  ]);
  expect((await a.state()).error).toBeUndefined();

  // The composer may have been open during the move.
  const edit = { ...letter, id, text: 'Дописано', attachmentIds };
  expect(await a.saveDraft(edit)).toMatchObject({ text: 'Дописано', shared: true });
  expect(await a.listDraftRecovery()).toMatchObject([{ id, subject: 'Смета', attachmentCount: 1 }]);
  await a.restoreDraftRecovery(id);
  await watch(a);
  // From now on there are two letters.
  expect(await a.drafts()).toMatchObject([
    { id, text: 'Тайна' },
    { text: 'Дописано', shared: true },
  ]);
  await a.deleteDraft(id);
  expect(await textsOf(a)).toEqual(['Дописано']);
  expect(world.service.malformed).toEqual([]);
});

test('a draft of this computer can be sent while the service takes none of them', async () => {
  const a = buy('A');
  const { id } = await keepsNone(() => a.saveDraft(letter));
  await a.state();
  world.service.draftSettings.migrationPaused = true;
  await a.sendMessage({ ...letter, draftId: id });
  expect(arrived).toHaveLength(1);
  expect(await a.drafts()).toEqual([]);
});

test('before a draft is sent from this computer, its earlier text is removed from a service that takes no new ones', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await keepsNone(() => a.saveDraft(letter));
  breakAfter('PUT /v1/shared-drafts/{id}', a);
  await watch(a);
  await a.saveDraft({ ...letter, id, text: 'Дописано' });
  expect(await textsOf(b)).toEqual([letter.text]);
  world.service.draftSettings.migrationPaused = true;
  a.line.later = 'fine';
  const routes = () => world.service.requests.map(({ route }) => route);
  const before = routes().length;
  await a.sendMessage({ ...letter, draftId: id, text: 'Дописано' });
  const changes = routes()
    .slice(before)
    .filter((route) => !route.startsWith('GET'));
  expect(changes.slice(0, 3)).toEqual([
    'PUT /v1/shared-drafts/{id}',
    'DELETE /v1/shared-drafts/{id}',
    'POST /v1/mail-connections/{id}/operation',
  ]);
  expect(arrived.map(({ text }) => text)).toEqual(['Дописано']);
});

test("a letter with an unknown result doesn't make the page load everything again and again", async () => {
  const a = buy('A');
  const { id } = await keepsNone(() => a.saveDraft(letter));
  await world.time.pass(1);
  world.service.draftSettings.deliver = async () => ({ state: 'uncertain' });
  await expect(a.sendMessage({ ...letter, draftId: id })).rejects.toMatchObject({
    code: 'mail_delivery_unconfirmed',
  });
  await watch(a);
  const told = a.news();
  await watch(a, 10);
  expect(a.news()).toBe(told);
});

test('the backup of a moved draft is offered until the letter is sent', async () => {
  const a = buy('A');
  const { id } = await keepsNone(() => a.saveDraft(letter));
  await watch(a);
  expect(await a.listDraftRecovery()).toMatchObject([{ id }]);
  await a.sendMessage({ ...letter, draftId: id });
  expect(await a.listDraftRecovery()).toEqual([]);
});

test.each([
  { here: 'writes on', there: 'does nothing', texts: ['Здесь'] },
  { here: 'writes on', there: 'writes on', texts: ['Здесь', 'Там'] },
  { here: 'deletes it', there: 'does nothing', texts: [] },
  { here: 'sends it', there: 'sends it', texts: ['Тайна'] },
])(
  'after an unconfirmed move to the service, one computer $here and the other $there',
  async ({ here, there, texts }) => {
    const [a, b] = [buy('A'), buy('B')];
    const { id } = await keepsNone(async () => {
      await a.state();
      return a.saveDraft(letter);
    });
    breakAfter('PUT /v1/shared-drafts/{id}', a);
    await watch(a);
    const [copy] = (await b.state()).drafts;
    const onService = { ...letter, revision: 1 };
    if (there === 'writes on')
      await b.saveDraft({ ...onService, id: copy?.id ?? '', shared: true, text: 'Там' });
    if (there === 'sends it') await b.sendMessage({ ...onService, draftId: copy?.id ?? '' });
    if (here === 'writes on') await a.saveDraft({ ...letter, id, text: 'Здесь' });
    if (here === 'deletes it') await a.deleteDraft(id);
    a.line.later = 'fine';
    if (here === 'sends it') {
      const sending = a.sendMessage({ ...letter, draftId: id });
      await expect(sending).rejects.toMatchObject({ code: 'mail_delivery_unconfirmed' });
    }
    await watch(a);
    expect(await textsOf(a)).toEqual(texts);
    expect(arrived).toHaveLength(there === 'sends it' ? 1 : 0);
  },
);

test.each(['goes on', 'sends it', 'deletes it'])(
  'an old profile on a second computer changes nothing on the first one, which %s',
  async (end) => {
    const a = buy('A');
    const { id } = await keepsNone(async () => {
      await a.state();
      return a.saveDraft({ ...letter, text: 'Старое' });
    });
    const old = await a.backUp();
    await a.saveDraft({ ...letter, id, text: 'Новое' });
    await watch(a);
    const [{ id: draftId = '', revision = 0 } = {}] = (await a.state()).drafts;
    if (end === 'sends it') await a.sendMessage({ ...letter, text: 'Новое', draftId, revision });
    if (end === 'deletes it') await a.deleteDraft({ id: draftId, revision });
    const kept = end === 'goes on' ? ['Новое'] : [];

    const b = world.buyComputer('B');
    await b.restore(old);
    await at(b).deleteDraft(id);
    await watch(at(b));
    expect(await textsOf(at(b))).toEqual(kept);
    await b.restore(old);
    await watch(at(b));
    expect(await textsOf(at(b))).toEqual([...kept, 'Старое']);
  },
);

test('a scheduled letter whose mailbox was disconnected elsewhere is marked for attention', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await a.scheduleDraft({ id, revision: 1, sendAt: inHours(20) });
  await a.state();
  await b.disconnect('S');
  vi.setSystemTime(Date.now() + 16_000);
  // The list of drafts asks every 20 seconds, and learns only later that the mailbox is gone.
  await a.state();
  await a.listScheduledMail();
  await watch(a, 5);
  expect((await a.listScheduledMail()).map(({ status }) => status)).toEqual(['attention']);
  // A letter that was taken back is an ordinary draft when the mailbox is connected and disconnected again.
  for (const one of [a, b]) {
    for (const { draftId, shared } of await one.listScheduledMail())
      if (!shared) await one.cancelScheduledMail(draftId);
  }
  world.connect('S');
  await watch(a, 5);
  await watch(b, 5);
  await b.disconnect('S');
  await watch(a, 5);
  for (const one of [a, b]) {
    expect((await one.listScheduledMail()).filter(({ status }) => status === 'attention')).toEqual([]);
  }
});

test('a letter that was scheduled just after its mailbox was disconnected needs attention once', async () => {
  const [a, b] = [buy('A'), buy('B')];
  const { id } = await a.saveDraft(newLetter);
  await a.state();
  await b.disconnect('S');
  a.line.next = ['fine', 'done in silence'];
  await a.scheduleDraft({ id, revision: 1, sendAt: inHours(1) });
  await watch(a, 90);
  expect((await a.listScheduledMail()).map(({ status }) => status)).toEqual(['attention']);
});

test("a sent letter isn't shown as a draft while the next list is loading", async () => {
  const a = buy('A');
  const { id } = await a.saveDraft(newLetter);
  await a.sendMessage({ ...letter, draftId: id, revision: 1 });
  a.line.later = 'slow';
  expect(await a.drafts()).toEqual([]);
});

test("losing the connection while typing isn't reported as a failed move of old drafts", async () => {
  const a = buy('A');
  await a.state();
  a.line.later = 'unreached';
  await a.saveDraft({ ...newLetter, text: 'В поезде' });
  await world.time.settle();
  const { error } = await a.state();
  expect(error ?? '').not.toContain('не перенесены');
});

test("sending a local letter doesn't wait for a routine update of the list", async () => {
  const a = buy('A');
  await a.state();
  a.line.later = 'unreached';
  const { id } = await a.saveDraft(newLetter);
  a.line.later = 'fine';
  vi.setSystemTime(Date.now() + 16_000);
  const asked = world.service.requests.length;
  await a.sendMessage({ ...letter, draftId: id });
  const routes = world.service.requests
    .slice(asked)
    .map(({ route }) => route.replace('/v1/shared-drafts', ''));
  expect(routes.slice(0, 3)).toEqual(['GET /{id}', 'PUT /{id}', 'POST /{id}/send']);
});

test('a scheduled letter that moves to the service during a slow list is listed once', async () => {
  const a = buy('A');
  const { id } = await keepsNone(() => a.saveDraft(letter));
  await a.scheduleDraft({ id, sendAt: inHours(20) });
  await a.state();
  a.line.later = 'slow';
  const looks: Promise<unknown[]>[] = [];
  for (let second = 0; second < 60; second += 1) {
    await vi.advanceTimersByTimeAsync(1_000);
    looks.push(a.program().operations.listScheduledMail());
  }
  const lists = await world.time.until(Promise.all(looks));
  expect(lists.filter(({ length }) => length !== 1)).toEqual([]);
  expect(lists.at(-1)).toMatchObject([{ shared: true, status: 'pending' }]);
});

test('text typed during a slow upload is uploaded right after it', async () => {
  const [a, b] = [buy('A'), buy('B')];
  await a.state();
  a.line.later = 'slow';
  const { id } = await a.saveDraft({ ...newLetter, text: 'До' });
  await a.saveDraft({ ...newLetter, id, text: 'Добрый день!' });
  for (let second = 0; second < 22; second += 1) {
    await vi.advanceTimersByTimeAsync(1_000);
    await world.time.settle();
  }
  expect((await b.state()).drafts.map(({ text }) => text)).toEqual(['Добрый день!']);
});
