import { beforeEach, expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { MailRule, MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import { testMessage } from '../../tests/test-message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { BatchInput, InboxPosition } from '../mail/mail-provider.ts';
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
let poll: (isCurrent?: () => boolean) => Promise<void>;

beforeEach(() => {
  time = new Date('2026-12-25T12:00:00').getTime();
  inbox = [];
  uidValidity = '1';
  failure = undefined;
  notices = [];
  changes = [];
  outcomes = [];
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
    mail: { inboxNotificationPage: page, batchMessages },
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
  return { position: head, head, messages: isKnown ? inbox.filter(({ uid }) => uid > position.uid) : [] };
}
async function batchMessages(_account: MailAccount, batch: BatchInput) {
  changes.push(batch);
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

test('mail that was there before the start is not announced, new mail is announced once', async () => {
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

test('in quiet hours and for other accounts nothing is announced, and nothing is made up for later', async () => {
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

test('a rule acts once on mail that comes after it was made, and spares its notice', async () => {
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

test('a mailbox that fails is asked less and less often, and its rules say why', async () => {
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
  // The clock is set back by a day: the pause doesn't grow by it.
  time -= 24 * 60 * MINUTE;
  arrive(1);
  await poll();
  expect(notices).toEqual(['Письмо 1 / Борис']);
});

test('mail whose look is overtaken by a change of the settings is announced by the next one, once', async () => {
  await poll();
  arrive(1);
  let questions = 0;
  await poll(() => questions++ === 0);
  expect(notices).toEqual([]);
  await poll();
  await poll();
  expect(notices).toEqual(['Письмо 1 / Борис']);
});

test('a renumbered inbox is a new beginning, and an outdated run changes nothing', async () => {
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
