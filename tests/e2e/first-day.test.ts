/*
 * Walks through a new user's first day with real mouse and key input and compares what was typed
 * with what the mail servers and the bridge report. One program runs throughout, so the steps
 * build on each other: the mailbox is connected first, letters are sent, answered and forwarded,
 * and then come a scheduled letter, an event, a rule, sync, contacts and a reminder. Each step
 * closes its dialog before the next begins, since text goes to whatever has the focus.
 */
import { ImapFlow } from 'imapflow';
import { simpleParser } from 'mailparser';
import { expect, test } from 'vitest';
import { toLocalDateTimeInput } from '../../page/kit/controls/local-date-time.ts';
import { LOCAL_MAIL_REMINDER_SCOPE } from '../../shared/reminders/mail-reminder.ts';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { openProgram } from './harness.ts';

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;

/** All digits of a date in one row, as they are typed into a date field. */
const dayAsTyped = (date: Date) =>
  [date.getDate(), date.getMonth() + 1, date.getFullYear()]
    .map((part) => String(part).padStart(2, '0'))
    .join('');

/** Returns the subjects stored on the server, oldest first. */
async function subjectsIn(
  { host, port }: { host: string; port: number },
  { email, password }: { email: string; password: string },
  folder: string,
) {
  // A separate client reads the server directly, so the check doesn't depend on what the program
  // shows. Certificates are not verified here.
  const client = new ImapFlow({
    host,
    port,
    secure: true,
    auth: { user: email, pass: password },
    tls: { rejectUnauthorized: false },
    logger: false,
  });
  await client.connect();
  // Read-only, so that looking cannot change the mailbox under test.
  await client.mailboxOpen(folder, { readOnly: true });
  // Sequence numbers ascend in the order of arrival, and the callers' `slice(-3)` and `slice(-4)`
  // rely on that to get the newest letters.
  const letters = await client.fetchAll('1:*', { envelope: true });
  await client.logout();
  return letters.map(({ envelope }) => envelope?.subject);
}

test('everything a new user types on the first day arrives as typed, and nowhere else', async () => {
  const [anna, studio] = sampleAccounts;
  if (!anna || !studio) throw new Error('Two sample accounts are needed');
  await using app = await openProgram({ account: false });
  const { page, person, imap, smtp } = app;
  const { click, press, type } = person;
  // `exact` applies to strings only; a RegExp such as /^Пароль/ is matched as it stands.
  const field = (label: string | RegExp) => page.getByLabel(label, { exact: true });
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  const closed = () => page.getByRole('dialog').waitFor({ state: 'detached' });
  const opened = () => page.getByRole('dialog').waitFor();
  const tomorrow = new Date(Date.now() + DAY_MS);
  // Seconds and milliseconds are zeroed because the fields take only hours and minutes, and the
  // results are compared with `toISOString()`.
  tomorrow.setHours(9, 30, 0, 0);
  // For 5 March 2031 this is "05032031", a tab and "0930". The tab moves on from the year to the
  // hour.
  const tomorrowAtHalfPastNine = `${dayAsTyped(tomorrow)}\t0930`;

  // The address decides which fields appear, and the password goes into the field that was clicked.
  await click(button('Подключить почтовый аккаунт'));
  await opened();
  await click(button('Пароль приложения'));
  await click(field('Почтовый адрес'));
  await type(anna.email);
  await click(field(/^Пароль/));
  await type(anna.password);
  // Checked after the password is typed: had the focus stayed behind, the password would have
  // ended up in the address.
  expect(await field('Почтовый адрес').inputValue()).toBe(anna.email);
  await person.write(field('IMAP-сервер'), imap.host);
  await person.write(field('Порт IMAP (TLS)'), String(imap.port));
  await person.write(field('SMTP-сервер'), smtp.host);
  await person.write(field('Порт SMTP'), String(smtp.port));
  await press('Enter');
  await page.getByText('Почтовый аккаунт подключён').waitFor();

  // Waits until the dialog is gone, then reads the newest letter the SMTP server got. `recipients`
  // is the server's own record, while `to` is parsed from the letter's header, so the two are
  // checked apart.
  async function sent() {
    await closed();
    const letter = await simpleParser(smtp.received.at(-1)?.source ?? '');
    const { to, subject, text } = letter;
    return { recipients: smtp.received.at(-1)?.to, to: [to].flat()[0]?.text, subject, text: text?.trim() };
  }
  // One Russian and one Latin text, because `type` sends them to the page in different ways. The
  // recipient is typed without a click, so the new dialog must have put the focus there. Enter in
  // the subject field sends the letter.
  for (const text of ['Привет!', 'Hello']) {
    await click(button(/^Написать/));
    await opened();
    await type(studio.email);
    await click(field('Текст письма'));
    await type(text);
    await click(field('Тема'));
    await type('Монтаж');
    await press('Enter');
    expect(await sent()).toEqual({ recipients: [studio.email], to: studio.email, subject: 'Монтаж', text });
  }

  await click(page.getByText('План выставки').first());
  await app.letter.locator('body').waitFor();
  await click(button('Ответить'));
  await opened();
  // No click comes first: the answer has to open with the cursor in the text, above the quote. The
  // pattern below expects the typed word, an empty line, the line naming the sender and then "> ".
  await type('Спасибо');
  await click(button('Отправить'));
  const answer = await sent();
  expect(answer.recipients).toEqual(['gleb@sever.example']);
  expect(answer.text).toMatch(/^Спасибо\n\n.+ Глеб Санин .+:\n> /);

  await click(button('Переслать'));
  await opened();
  // Three letters are enough to get a suggestion; the arrow and Enter take it, and the full
  // address is expected among the recipients.
  await type('stu');
  await press('ArrowDown', 'Enter');
  await click(field('Текст письма'));
  // A click lands in the middle of the field, so the cursor is moved to the start to write above
  // the forwarded letter.
  await press('Control+Home');
  await type('Смотрите');
  await click(button('Отправить'));
  const forwarded = await sent();
  expect(forwarded.recipients).toEqual([studio.email]);
  expect(forwarded.text).toMatch(/^Смотрите\n\nПересылаемое письмо\n/);

  // The answer went to Gleb, so it must be missing between these three in the studio's inbox,
  // while the sender's own folder holds all four.
  const subjects = ['Монтаж', 'Монтаж', forwarded.subject];
  expect((await subjectsIn(imap, studio, 'INBOX')).slice(-3)).toEqual(subjects);
  // Polled, so that a copy which reaches the folder after the dialog has closed still counts.
  await expect
    .poll(async () => (await subjectsIn(imap, anna, 'Отправленные')).slice(-4))
    .toEqual(['Монтаж', 'Монтаж', answer.subject, forwarded.subject]);

  await click(button(/^Написать/));
  await opened();
  await type(studio.email);
  // This letter is filled in without the mouse: Tab leads from the recipient to the subject and
  // from there to the text.
  await press('Tab');
  await type('Завтра');
  await press('Tab');
  await type('До встречи');
  await click(button('Запланировать отправку'));
  await type(tomorrowAtHalfPastNine);
  await click(button('Запланировать'));
  await closed();
  expect(await app.call('listScheduledMail')).toMatchObject([
    { subject: 'Завтра', sendAt: tomorrow.toISOString(), status: 'pending' },
  ]);

  await click(button('Календарь'));
  await click(button('Новое событие'));
  await type('Монтаж света');
  // The click must land on the day at the left edge. In the middle it could hit another part of
  // the date, and the digits would go astray.
  await click(field('Начало'), { atStart: true });
  await type(tomorrowAtHalfPastNine);
  await click(field('Место'));
  await type('Северный зал');
  await press('Enter');
  await page.getByText('Событие добавлено').waitFor();
  // No end is typed, so the event is expected to last one hour, from 09:30 to 10:30.
  const noon = new Date(tomorrow.getTime() + HOUR_MS);
  expect(
    await app.call('listCalendarEvents', { month: toLocalDateTimeInput(tomorrow).slice(0, 7) }),
  ).toMatchObject([
    {
      title: 'Монтаж света',
      start: tomorrow.toISOString(),
      end: noon.toISOString(),
      location: 'Северный зал',
    },
  ]);
  await press('Escape');
  await closed();

  await click(button('Правила почты'));
  await click(button('Добавить правило'));
  await type('gleb@sever.example');
  // `choose` types the start of the entry and throws if another one ends up selected. The stored
  // action for this entry is 'read'.
  await person.choose(page.getByLabel('Действие'), 'Отметить');
  await click(button('Сохранить правило'));
  await button('Удалить правило 1').waitFor();
  expect(await app.call('getMailRules')).toMatchObject([{ from: 'gleb@sever.example', action: 'read' }]);
  await press('Escape');
  await closed();

  await click(button(/Настроить синхронизацию/));
  await click(field('Email аккаунта приложения'));
  await person.write(field('Email аккаунта приложения'), syncAccount.email);
  await press('Tab');
  await type(syncAccount.password);
  await press('Enter');
  await page.getByText('Вход в аккаунт выполнен').waitFor();
  // Escape has to wait until the running action is over, not just until the login is reported.
  await page.getByText('Выполняем действие…').waitFor({ state: 'detached' });
  await press('Escape');
  await closed();

  await click(button('Адресная книга'));
  await click(button('Новый контакт'));
  await click(field('Имя'));
  await type('Глеб');
  await click(field('Электронная почта'));
  await type('gleb@sever.example');
  await press('Enter');
  await page.getByText('Контакт сохранён').waitFor();
  await click(button('Группы'));
  await click(button('Новая группа'));
  await click(field('Название группы'));
  await type('Монтаж');
  await click(page.getByRole('checkbox', { name: 'gleb@sever.example' }));
  await click(button('Сохранить группу'));
  await page.getByText('Группа сохранена').waitFor();
  const { contacts, groups } = await app.call('getAddressBook', undefined);
  expect(contacts).toMatchObject([{ name: 'Глеб', email: 'gleb@sever.example' }]);
  // The group refers to its members by id, not by address. Matching an array also compares its
  // length, so exactly one contact and one group must exist.
  expect(groups).toMatchObject([{ name: 'Монтаж', contactIds: contacts.map(({ id }) => id) }]);
  await press('Escape');
  await closed();

  await click(button('Напомнить позже'));
  await click(page.getByText('Выбрать дату и время'));
  await click(field('Дата и время'), { atStart: true });
  await type(tomorrowAtHalfPastNine);
  await press('Enter');
  await closed();
  await page.getByText('Напоминание установлено').waitFor();
  // The reminder is looked up under the local scope, although a sync account has signed in by now.
  expect(await app.call('listMailReminders', { syncOwner: LOCAL_MAIL_REMINDER_SCOPE })).toMatchObject([
    { dueAt: tomorrow.toISOString() },
  ]);
});
