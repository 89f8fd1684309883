import { beforeEach, expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { MailRule, MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import { testMessage } from '../../tests/test-message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { JobEnd } from '../changes/mail-mutation.ts';
import type { BatchInput, InboxPosition } from '../mail/access/mail-access.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { createNotificationPoll } from './new-mail-poll.ts';

const MINUTE = 60_000;
const account = validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
const rule = (more: Partial<MailRule> = {}): MailRule => ({
  id: 'r',
  accountId: 'a',
  from: 'shop',
  subject: '',
  action: 'read',
  enabled: true,
  ...more,
});

let time: number;
let inbox: MessageSummary[];
let uidValidity: string;
let failure: Error | undefined;
let state: ProfileDocument;
let notices: string[];
let changes: BatchInput[];
let outcomes: MailRuleOutcome[];
/** The UIDs of letters that another program has moved back to the inbox. */
let returned: Set<number>;
/** Set if the test itself decides when the server answers the rules' changes. */
let endChanges: ((end: JobEnd) => void)[] | undefined;
let isDiskFull: boolean;
let poll: (isCurrent?: () => boolean) => Promise<void>;

beforeEach(() => {
  time = new Date('2026-12-25T12:00:00').getTime();
  inbox = [];
  uidValidity = '1';
  failure = undefined;
  notices = [];
  changes = [];
  outcomes = [];
  returned = new Set();
  endChanges = undefined;
  isDiskFull = false;
  state = {
    accounts: [account],
    notificationPreferences: {
      accountIds: ['a'],
      quietEnabled: false,
      quietStart: '22:00',
      quietEnd: '08:00',
      showPreview: true,
    },
  };
  const run = createNotificationPoll({
    readState: async () => state,
    mail: {
      inboxNotificationPage: page,
      batchMessages,
      unmovedLetters: async (_, letters) => [...letters],
      returnedLetters: async () => returned,
    },
    async notify({ title, body }) {
      notices.push(`${title} / ${body}`);
      throw new Error('no notices on this desktop');
    },
    reportRule: (_id, _version, outcome) => outcomes.push(outcome),
    now: () => time,
  });
  poll = (isCurrent = () => true) => run(isCurrent);
});

async function page(_account: MailAccount, position?: InboxPosition) {
  if (failure) throw failure;
  const head = { uid: inbox.at(-1)?.uid ?? 0, uidValidity };
  const isKnown = position?.uidValidity === uidValidity;
  if (!isKnown) return { position: head, head, messages: [] };
  const messages = inbox.filter(({ uid }) => uid > position.uid).slice(0, 16);
  return { position: { uid: messages.at(-1)?.uid ?? head.uid, uidValidity }, head, messages };
}
async function batchMessages(_account: MailAccount, batch: BatchInput, onEnd: (end: JobEnd) => void) {
  if (isDiskFull) throw new Error('disk full');
  changes.push(batch);
  if (endChanges) endChanges.push(onEnd);
  else onEnd({});
  return { applied: batch.uids, undo: [], moved: batch.action !== 'read' };
}
const arrive = (uid: number, more: Partial<MessageSummary> = {}) =>
  inbox.push(
    testMessage(uid, {
      subject: `Письмо ${uid}`,
      read: false,
      from: { name: 'Борис', address: 'b@x.ru' },
      ...more,
    }),
  );

test('mail from before the start is not announced, new mail is announced once', async () => {
  for (let uid = 1; uid <= 10_000; uid += 1000) arrive(uid);
  await poll();
  expect(notices).toEqual([]);
  arrive(10_001, { subject: '\u202eСчёт\n' });
  arrive(10_002, { read: true });
  await poll();
  await poll();
  arrive(10_003, { from: { name: '\u202e\u0007', address: 'b@x.ru' } });
  await poll();
  expect(notices).toEqual(['Счёт / Борис', 'Письмо 10003 / b@x.ru']);
});

test('nothing is announced in quiet hours and for other accounts, not even later', async () => {
  await poll();
  Object.assign(state.notificationPreferences ?? {}, {
    quietEnabled: true,
    quietStart: '11:00',
    quietEnd: '13:00',
  });
  arrive(1);
  await poll();
  time += 2 * 60 * MINUTE;
  await poll();
  expect(notices).toEqual([]);
  Object.assign(state.notificationPreferences ?? {}, { showPreview: false });
  arrive(2);
  await poll();
  expect(notices).toEqual(['Новое письмо / Открыть входящее письмо']);
});

test('a rule is applied once to mail that arrives after its creation, and replaces the notification', async () => {
  await poll();
  arrive(1, { from: { name: 'Shop', address: 'a@shop.ru' } });
  state.mailRules = [rule()];
  await poll();
  expect(changes).toEqual([]);
  arrive(2, { from: { name: 'Shop', address: 'a@shop.ru' } });
  arrive(3);
  await poll();
  await poll();
  expect(changes).toMatchObject([{ uids: [2], action: 'read' }]);
  expect(notices).toEqual(['Письмо 1 / Shop', 'Письмо 3 / Борис']);
  expect(outcomes).toMatchObject([{ succeeded: 1, failed: 0 }]);
});

test('letters that arrive while the disk is full are all sorted, once, when there is room again', async () => {
  state.mailRules = [rule()];
  await poll();
  for (let uid = 1; uid <= 1_200; uid += 1) arrive(uid, { from: { name: 'Shop', address: 'a@shop.ru' } });
  isDiskFull = true;
  for (let minutes = 0; minutes < 70; minutes += 1) await poll();
  expect(outcomes[0]).toMatchObject({ succeeded: 0, failed: 16, error: 'disk full' });
  isDiskFull = false;
  for (let minutes = 0; minutes < 3; minutes += 1) await poll();
  expect(changes.flatMap(({ uids }) => uids).sort((a, b) => a - b)).toEqual(inbox.map(({ uid }) => uid));
  expect(notices).toHaveLength(new Set(notices).size);
});

test('a failing mailbox is checked less and less often, and its rules show the reason', async () => {
  state.mailRules = [rule()];
  await poll();
  failure = new Error('нет связи');
  const asked: number[] = [];
  for (let minute = 0; minute < 15; minute += 1) {
    const before = outcomes.length;
    await poll();
    if (outcomes.length > before) asked.push(minute);
    time += MINUTE;
  }
  expect(asked).toEqual([0, 2, 6, 11]);
  expect(outcomes[0]).toMatchObject({ error: 'нет связи', succeeded: 0 });
  failure = undefined;
  // The clock is set back by a day, which must not extend the pause.
  time -= 24 * 60 * MINUTE;
  arrive(1);
  await poll();
  expect(notices).toEqual(['Письмо 1 / Борис']);
});

test('once a refused password is replaced, new mail is announced at the next check', async () => {
  await poll();
  failure = Object.assign(new Error('Почтовый сервер отклонил вход.'), { refusal: 'sign-in' });
  for (let check = 0; check < 5; check += 1) await poll();
  inbox = [testMessage(1, { subject: 'Смета' })];
  failure = undefined;
  await poll();
  expect(notices).toEqual([expect.stringContaining('Смета')]);
});

test('mail found by a check that a change of settings interrupts is announced once by the next check', async () => {
  await poll();
  arrive(1);
  let questions = 0;
  await poll(() => questions++ === 0);
  expect(notices).toEqual([]);
  await poll();
  await poll();
  expect(notices).toEqual(['Письмо 1 / Борис']);
});

test('after a new UIDVALIDITY the check starts again, and an outdated check changes nothing', async () => {
  await poll();
  uidValidity = '2';
  arrive(1);
  await poll();
  arrive(2);
  await poll(() => false);
  expect(notices).toEqual([]);
  await poll();
  expect(notices).toEqual(['Письмо 2 / Борис']);
});

test('after the server was restored from a backup, its new letters are sorted and announced again', async () => {
  state.mailRules = [rule()];
  for (const uid of [1, 2, 3]) arrive(uid);
  await poll();
  inbox.length = 1;
  await poll();
  arrive(2, { from: { name: 'Shop', address: 'a@shop.ru' } });
  arrive(3);
  await poll();
  expect(changes).toMatchObject([{ uids: [2] }]);
  expect(notices).toEqual(['Письмо 3 / Борис']);
});

test('three hundred new letters are all sorted and announced in one check, even if a rule changes meanwhile', async () => {
  state.mailRules = [rule()];
  await poll();
  for (let uid = 1; uid <= 300; uid += 1) arrive(uid, { from: { name: 'Shop', address: `${uid}@shop.ru` } });
  let questions = 0;
  await poll(() => questions++ < 20);
  expect(changes.length).toBeLessThan(18);
  state.mailRules = [rule({ subject: 'Письмо' })];
  await poll();
  expect(changes.flatMap(({ uids }) => uids)).toEqual(inbox.map(({ uid }) => uid));
  expect(notices).toEqual([]);
});

test('a letter that returns to the inbox is not new', async () => {
  state.mailRules = [rule({ action: 'spam' })];
  const shop = { from: { name: 'Shop', address: 'a@shop.ru' }, messageId: '<1@shop.ru>' };
  await poll();
  arrive(1, { ...shop, arrivalAt: time });
  await poll();
  inbox = [];
  time += 10 * MINUTE;
  // The user is expecting this letter on a phone.
  arrive(2, { ...shop, arrivalAt: time - 10 * MINUTE });
  // This letter was stored before the program started.
  returned.add(4);
  arrive(4, shop);
  await poll();
  expect(changes).toMatchObject([{ uids: [1] }]);
  expect(notices).toEqual([]);
  // Some programs use the same Message-ID for all their letters.
  arrive(5, { messageId: '<1@shop.ru>', arrivalAt: time + 1 });
  await poll();
  expect(notices).toEqual(['Письмо 5 / Борис']);
});

test('a letter that its server receives days late is new', async () => {
  await poll();
  for (const [uid, days] of [0, 3].entries()) {
    arrive(uid + 1, { messageId: `<${uid}@x.ru>`, arrivalAt: time - days * 24 * 60 * MINUTE });
    await poll();
  }
  expect(notices).toHaveLength(2);
});

test('each copy of a letter is sorted, even if a mailing list keeps its id and date', async () => {
  state.mailRules = [rule({ from: '', subject: '[список]' })];
  await poll();
  const letter = { messageId: '<1@x.ru>', date: new Date(time).toISOString() };
  const copy = { ...letter, subject: '[список] Письмо' };
  arrive(1, { ...letter, size: 900 });
  await poll();
  arrive(2, { ...copy, size: 1_000 });
  await poll();
  for (const uid of [3, 4]) arrive(uid, { ...copy, messageId: '<9@x.ru>', size: uid });
  // One letter for each of the reader's two addresses.
  for (const uid of [5, 6]) arrive(uid, { ...copy, messageId: '<5@x.ru>' });
  await poll();
  expect(changes.flatMap(({ uids }) => uids)).toEqual([2, 3, 4, 5, 6]);
});

test('a rule with a missing folder shows that, and its letter is announced; only changes made by the server are counted', async () => {
  endChanges = [];
  state.mailRules = [rule({ action: 'move', destination: 'Покупки' })];
  await poll();
  for (const uid of [1, 2]) {
    arrive(uid, { from: { name: 'Shop', address: 'a@shop.ru' } });
    await poll();
  }
  expect([notices, outcomes]).toEqual([[], []]);
  endChanges[0]?.({ error: 'Папка отсутствует.' });
  endChanges[1]?.({});
  await expect.poll(() => notices).toEqual(['Письмо 1 / Shop']);
  expect(outcomes).toMatchObject([
    { succeeded: 0, failed: 1, error: 'Папка отсутствует.' },
    { succeeded: 1, failed: 0 },
  ]);
});
