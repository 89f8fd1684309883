/*
 * Generates automatic messages as raw mail source, without any randomness: the number of a notice
 * alone decides its sender, wording and flags, and together with `now` its date. Higher numbers
 * are older. The same arguments therefore give the same mailbox on every run.
 */
import type { StoredMessage } from '../mail-servers/maildir.ts';
import { anna, type Person } from './people.ts';

const MINUTE = 60_000;
const MINUTES_BETWEEN = 47;

type Machine = { from: Person; subject: (number: number) => string; text: (number: number) => string };

/**
 * The tuple type promises at least one machine, which makes `machines[0]` a valid fallback under
 * strict index checks.
 */
const machines: [Machine, ...Machine[]] = [
  {
    from: { name: 'Касса музея', address: 'kassa@muzey.example' },
    subject: (number) => `Продано билетов за час: ${(number * 7) % 58}`,
    // Repeats the ticket formula of the subject so that both agree: notice 4 reports 28 tickets
    // and 28 * 350 = 9800 ₽.
    text: (number) => `Из них льготных ${(number * 3) % 19}. Сумма ${((number * 7) % 58) * 350} ₽.`,
  },
  {
    from: { name: 'Сторож сайта', address: 'robot@alievkod.example' },
    // Multiples of 9 report a slow answer, and the text then counts one error, as in notice 9.
    subject: (number) => (number % 9 ? 'Сайт работает, всё спокойно' : `Сайт отвечал ${number % 13} секунд`),
    text: (number) => `Проверка № ${number}. Страниц 214, ошибок ${number % 9 ? 0 : 1}.`,
  },
  {
    from: { name: 'Склад «Север»', address: 'sklad@sever.example' },
    subject: (number) => `Ящик ${100 + (number % 64)} перемещён на стеллаж ${'АБВГД'[number % 5]}`,
    text: (number) => `Температура ${18 + (number % 4)} °C, влажность ${45 + (number % 10)} %.`,
  },
  {
    from: { name: 'Банк', address: 'schet@bank.example' },
    subject: (number) => `Поступление ${((number * 137) % 90) * 100 + 500} ₽`,
    text: () => 'Зачислено на счёт студии. Подробности в личном кабинете.',
  },
];

/** Returns any number of short automatic messages, oldest first, the newest a few minutes old. */
export function notices(count: number, now: Date): StoredMessage[] {
  // Counts down, because the highest number is the oldest: a count of 3 yields notices 3, 2, 1.
  return Array.from({ length: count }, (_, index) => notice(count - index, now));
}

/** Built by hand, because the mail library takes two seconds for a thousand messages. */
function notice(number: number, now: Date): StoredMessage {
  const { from, subject, text } = machines[number % machines.length] ?? machines[0];
  const receivedAt = new Date(now.getTime() - number * MINUTES_BETWEEN * MINUTE);
  // The first empty string separates headers from body, and the last one ends the body with a line
  // break.
  const source = [
    `From: ${encodedWord(from.name)} <${from.address}>`,
    `To: ${encodedWord(anna.name)} <${anna.address}>`,
    `Subject: ${encodedWord(subject(number))}`,
    `Date: ${receivedAt.toUTCString().replace('GMT', '+0000')}`,
    `Message-ID: <${number}.${receivedAt.getTime()}@notices.example>`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: 8bit',
    '',
    text(number),
    '',
  ].join('\r\n');
  // Unread are the multiples of 3 up to 39, so a folder of 1000 has 13 unread and, at every 97th,
  // 10 starred.
  return { source, receivedAt, read: number > 40 || number % 3 > 0, starred: number % 97 === 0 };
}

/** Header lines may contain only ASCII, in encoded words of at most 75 characters. */
const encodedWord = (text: string) =>
  (text.match(/.{1,20}/gu) ?? [])
    .map((part) => `=?UTF-8?B?${Buffer.from(part).toString('base64')}?=`)
    .join('\r\n ');
