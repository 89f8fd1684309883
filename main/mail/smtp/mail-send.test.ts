import { simpleParser } from 'mailparser';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { startScriptedSmtp } from '../../../tests/mail-servers/scripted-smtp.ts';
import { type Smtp, startSmtp } from '../../../tests/mail-servers/smtp.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { OutgoingMessage } from '../access/mail-access.ts';
import { withClient } from '../service/mail-connection.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { SERVER_PATIENCE } from '../service/server-settings.ts';
import { sendMessage } from './mail-send.ts';
import { buildLetter } from './outgoing-letter.ts';
import { recipients } from './recipients.ts';
import { fileSentCopy } from './sent-folder.ts';
import { smtpSendError, UnconfirmedDelivery } from './smtp-send-error.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();
const letter = { to: 'boris@velmora.test', subject: 'Смета', text: 'Добрый день' };
let imap: Dovecot;
let smtp: Smtp;
let account: PasswordAccount;

beforeAll(async () => {
  imap = await startDovecot({ users: [user] });
  smtp = await startSmtp({ users: [user] });
  account = testAccount(user, imap, smtp);
});
afterAll(async () => {
  await imap.close();
  await smtp.close();
});
beforeEach(() => {
  smtp.onMessage = 'accept';
  smtp.refusedRecipients.clear();
  smtp.received.length = 0;
});

const sentCopies = () =>
  withClient(context, account, async (client) => {
    await client.openMailbox('Отправленные');
    const copies = await client.fetch('1:*', { flags: true, source: true });
    return copies.map(({ flags, source }) => ({ isRead: flags?.has('\\Seen'), source }));
  });

test('a letter arrives as written, hides its Bcc recipients and is stored in Sent only once', async () => {
  const png = 'iVBORw0KGgo=';
  const { copy, ...result } = await sendMessage(context, account, {
    ...letter,
    to: '\u202aboris@velmora.test\u202c; mailto:vera@velmora.test?subject=Hello;',
    bcc: 'hidden@velmora.test',
    bodyDocument: { blocks: [{ type: 'heading1', text: 'Смета на «Дом»' }] },
    mailSignature: {
      blocks: [
        { type: 'text', text: 'Анна', style: 'bold' },
        { type: 'image', mimeType: 'image/png', content: png, alt: '' },
      ],
    },
    inReplyTo: '<2@x>',
    references: Array.from({ length: 150 }, (_, n) => `<${n}@x>`),
    attachments: [{ filename: 'Смета №5.txt', content: Buffer.from('итого') }],
  });
  expect(result).toEqual({
    messageId: expect.stringMatching(/^<[\w-]{36}@velmora\.test>$/),
    accepted: ['boris@velmora.test', 'vera@velmora.test', 'hidden@velmora.test'],
    rejected: [],
    sentCopySaved: false,
  });

  const source = smtp.received[0]?.source ?? Buffer.alloc(0);
  const received = await simpleParser(source, { keepCidLinks: true });
  expect(String(source)).not.toContain('hidden');
  expect(received).toMatchObject({
    subject: 'Смета',
    messageId: result.messageId,
    inReplyTo: '<2@x>',
    from: { value: [{ name: 'Анна', address: user.email }] },
    text: 'Смета на «Дом»\n\n-- \nАнна',
  });
  expect(received.references).toHaveLength(100);
  expect([received.references?.[0], received.references?.[99]]).toEqual(['<0@x>', '<149@x>']);
  const [picture, file] = received.attachments;
  expect([file?.filename, String(file?.content)]).toEqual(['Смета №5.txt', 'итого']);
  expect(picture?.content.toString('base64')).toBe(png);
  expect(received.html).toContain(`<h1 style="margin:0 0 8px;">Смета на «Дом»</h1>`);
  expect(received.html).toContain(`<img src="cid:${picture?.cid}"`);

  if (!copy) throw new Error('There is nothing to file');
  const elsewhere = { ...account, imap: { ...account.imap, port: 1 } };
  await expect(fileSentCopy(context, elsewhere, copy)).rejects.toThrow();
  await fileSentCopy(context, account, copy);
  await fileSentCopy(context, account, copy);
  expect(await sentCopies()).toEqual([{ isRead: true, source }]);
});

test('an attached letter is sent as a complete file in short lines', async () => {
  const content = Buffer.from(`Subject: =?utf-8?B?0J/Qu9Cw0L0=?=\n\n${'План '.repeat(500)}\n`);
  const file = { filename: 'План.eml', contentType: 'message/rfc822', content };
  const { raw } = await buildLetter(context, account, { ...letter, attachments: [file] }, false);
  const { text, attachments } = await simpleParser(raw);
  expect(text?.trim()).toBe(letter.text);
  expect(attachments).toMatchObject([{ filename: 'План.eml', contentDisposition: 'attachment', content }]);
  expect(
    Math.max(
      ...String(raw)
        .split('\r\n')
        .map(({ length }) => length),
    ),
  ).toBeLessThan(998);
});

test('a letter that is already in Sent is not sent again', async () => {
  const shared = { ...letter, onceAs: '00000000-0000-4000-8000-000000000001' };
  const { copy } = await sendMessage(context, account, shared);
  if (copy) await fileSentCopy(context, account, copy);
  await expect(sendMessage(context, account, shared)).rejects.toBeInstanceOf(UnconfirmedDelivery);
  expect(smtp.received).toHaveLength(1);
  await sendMessage(context, account, letter);
  // If the Sent folder can't be checked, the letter is sent anyway, unless it is unattended.
  const withoutImap = { ...account, imap: { ...account.imap, port: 1 } };
  await sendMessage(context, withoutImap, shared);
  expect(smtp.received).toHaveLength(3);
  const atItsTime = { ...shared, isUnattended: true } as const;
  await expect(sendMessage(context, withoutImap, atItsTime)).rejects.toBeInstanceOf(UnreachedServer);
  expect(smtp.received).toHaveLength(3);
});

test.each(['LOGIN', 'SELECT'])(
  'a scheduled letter leaves although the provider refuses "%s" because too much was read',
  async (command) => {
    const limit = '$ NO [ALERT] Account exceeded command or bandwidth limits. (Failure)';
    await using limited = await startScriptedImap({
      LIST: '* LIST (\\Sent) "/" Sent\n$ OK',
      [command]: limit,
    });
    const once = { ...letter, onceAs: '00000000-0000-4000-8000-000000000003', isUnattended: true } as const;
    const sender = { ...testAccount(user, limited, smtp), id: command };
    for (const subject of ['Смета', 'Счёт']) await sendMessage(context, sender, { ...once, subject });
    expect(limited.commands.some((line) => line.startsWith(command))).toBe(true);
    expect(smtp.received).toHaveLength(2);
  },
);

test('a copy that Outlook stores under another id is neither duplicated nor sent again', async () => {
  await using outlook = await startSmtp({
    users: [user],
    deliverTo: imap,
    ownCopies: { folder: 'Отправленные', afterMs: 100 },
  });
  const sender = { ...testAccount(user, imap, outlook), provider: 'outlook' } as const;
  const before = (await sentCopies()).length;
  const once = { ...letter, onceAs: '00000000-0000-4000-8000-000000000002' };
  const { copy } = await sendMessage(context, sender, once);
  expect(copy?.mayComeByItself).toBe(true);
  await expect.poll(async () => (await sentCopies()).length).toBe(before + 1);
  if (copy) await fileSentCopy(context, sender, copy);
  expect(await sentCopies()).toHaveLength(before + 1);
  await expect(sendMessage(context, sender, once)).rejects.toBeInstanceOf(UnconfirmedDelivery);
  expect(outlook.received).toHaveLength(1);

  // The copy also tells that a letter whose answer was lost has left.
  outlook.onMessage = 'drop';
  expect(await sendMessage(context, sender, letter)).toMatchObject({ sentCopySaved: true });
  expect(await sentCopies()).toHaveLength(before + 2);
});

test.each(['Итого:\nсвет', 'Total:\nlight', 'Total and light:\nлето'])(
  'the lines of "%s" have standard line ends, however it is encoded',
  async (text) => {
    const { raw } = await buildLetter(context, account, { ...letter, text }, false);
    const [header = '', body = ''] = String(raw).split('\r\n\r\n');
    const decoded = header.includes('base64') ? String(Buffer.from(body, 'base64')) : body;
    expect(decoded.match(/\r?\n(?=.)/g)).toEqual(['\r\n']);
  },
);

test("the copy is stored even if the mailbox has only an inbox or can't be searched", async () => {
  await using bare = await startDovecot({ users: [user], specialFolders: {}, separator: '.' });
  const copy = { messageId: '<1@velmora.test>', source: Buffer.from('Subject: Смета\r\n\r\n') };
  for (const messageId of ['<1@velmora.test>', '<2@velmora.test>']) {
    await fileSentCopy(context, testAccount(user, bare), { ...copy, messageId });
  }
  const total = await withClient(context, testAccount(user, bare), async (client) => {
    return (await client.openMailbox('Sent')).exists;
  });
  expect(total).toBe(2);

  await using deaf = await startScriptedImap({
    LIST: '* LIST () "." Sent\n$ OK',
    'UID SEARCH': '$ NO no',
    APPEND: '$ OK',
  });
  await fileSentCopy(context, testAccount(user, deaf), copy);
  expect(deaf.commands.some((command) => command.startsWith('APPEND Sent'))).toBe(true);
});

test('a plain letter stays plain, and one with a designed signature becomes HTML', async () => {
  const built = async (message: Partial<OutgoingMessage>) =>
    simpleParser((await buildLetter(context, account, { ...letter, ...message }, false)).raw);
  expect((await built({})).html).toBe(false);
  const signed = await built({
    text: 'a < b\nc',
    mailSignature: { blocks: [{ type: 'link', text: '', href: 'https://velmora.ru' }] },
  });
  expect(signed.html).toBe(
    '<div style="white-space:pre-wrap;">a &lt; b<br>c</div>' +
      '<div style="margin-top:16px;">-- <br><div><a href="https://velmora.ru">https://velmora.ru</a></div></div>',
  );
});

test('an endless answer after the letter was accepted is not awaited', async () => {
  smtp.onMessage = 'drip';
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const sending = sendMessage(context, account, letter).catch((error: unknown) => error);
    await expect.poll(() => smtp.received).toHaveLength(1);
    vi.advanceTimersByTime(2 * SERVER_PATIENCE.progressTimeout);
    expect(await sending).toBeInstanceOf(UnconfirmedDelivery);
  } finally {
    vi.useRealTimers();
  }
});

const UNFINISHED = 'этап «SMTP-сеанс». Сервер не завершил SMTP-операцию.';
const IN_DOUBT =
  'этап «подтверждение отправки». Сервер не подтвердил результат. Письмо могло быть принято. Уточните получение у адресата';
test.concurrent.each([
  ['greeting', 'hang', 'этап «приветствие». TCP-соединение открыто, но SMTP-сервер не прислал приветствие.'],
  ['EHLO', 'flood', UNFINISHED],
  ['STARTTLS', 'hang', UNFINISHED],
  ['TLS', 'hang', 'этап «шифрование». Не удалось установить STARTTLS.'],
  ['MAIL', 'hang', UNFINISHED],
  ['DATA', 'hang', UNFINISHED],
  ['DATA', 'stop reading', UNFINISHED],
  ['.', 'hang', IN_DOUBT],
  ['.', 'flood', IN_DOUBT],
] as const)('a server that gets stuck is given up ("%s": %s)', async (moment, trouble, text) => {
  await using stuck = await startScriptedSmtp(moment, trouble);
  const { host, port, secure } = stuck;
  const impatient = mailServiceContext({
    createTransport: (options) =>
      context.createTransport({ ...options, greetingTimeout: 1_000, socketTimeout: 1_500 }),
  });
  // More than the system buffers before the other side reads it.
  const attachments = [{ filename: 'a', content: Buffer.alloc(trouble === 'stop reading' ? 15_000_000 : 1) }];
  const sending = sendMessage(
    impatient,
    { ...account, smtp: { host, port, secure } },
    { ...letter, attachments },
  );
  const failure = await sending.catch((error: unknown) => error);
  expect(failure).toMatchObject({ message: expect.stringContaining(text) });
  expect(failure instanceof UnconfirmedDelivery).toBe(text === IN_DOUBT);
  if (trouble === 'hang') expect(failure instanceof UnreachedServer).toBe(text !== IN_DOUBT);
});

test.each([
  ['AUTH', '454 4.7.0 Too many login attempts, please try again later.', 'ограничил отправку'],
  ['AUTH', '454 4.7.0 Temporary authentication failure', 'временно не принимает вход'],
  ['AUTH', '535 5.7.8 Username and Password not accepted', 'Проверьте имя пользователя, пароль'],
  ['MAIL', '550 5.4.5 Daily user sending limit exceeded.', 'ограничил отправку'],
  ['.', '552 5.3.4 Your message exceeded our message size limits.', 'отклонил письмо'],
] as const)('the answer to "%s" "%s" has a message of its own', async (moment, answer, text) => {
  await using refusing = await startScriptedSmtp(moment, answer);
  const { host, port, secure } = refusing;
  const sending = sendMessage(context, { ...account, smtp: { host, port, secure } }, letter);
  await expect(sending).rejects.toThrow(text);
});

test('a letter over the size that the server has announced is refused before it is uploaded', async () => {
  await using server = await startScriptedSmtp('DATA', 'hang');
  const { host, port, secure } = server;
  const attachments = [{ filename: 'a', content: Buffer.alloc(20_000_000) }];
  const sending = sendMessage(
    context,
    { ...account, smtp: { host, port, secure } },
    { ...letter, attachments },
  );
  await expect(sending).rejects.toThrow('превышает допустимый размер');
});

test.each([
  ['greeting', UnreachedServer],
  ['.', UnconfirmedDelivery],
] as const)(
  'after cancelling at "%s", the error says whether the letter may have been sent',
  async (moment, Failure) => {
    await using stuck = await startScriptedSmtp(moment, 'hang');
    const { host, port, secure } = stuck;
    const impatient = mailServiceContext({
      createTransport: (options) => context.createTransport({ ...options, socketTimeout: 1_500 }),
    });
    const signal = AbortSignal.timeout(500);
    const sending = sendMessage(impatient, { ...account, smtp: { host, port, secure } }, letter, signal);
    await expect(sending).rejects.toBeInstanceOf(Failure);
  },
);

const at = () => `SMTP localhost:${smtp.port} (TLS)`;
test.each([
  [
    'refuses every recipient',
    () => smtp.refusedRecipients.add(letter.to),
    () =>
      `${at()}, этап «получатели». Сервер не принял получателей. Проверьте адреса и правила отправки. Код SMTP 550.`,
  ],
  [
    'refuses the letter',
    () => {
      smtp.onMessage = 'refuse';
    },
    () => `${at()}, этап «передача письма». Сервер отклонил письмо. Код SMTP 554.`,
  ],
  [
    'takes the letter and is gone',
    () => {
      smtp.onMessage = 'drop';
    },
    () =>
      `${at()}, этап «подтверждение отправки». Сервер не подтвердил результат. Письмо могло быть принято.`,
  ],
])('a server that %s', async (_, prepare, message) => {
  prepare();
  const copies = await sentCopies();
  const failure = await sendMessage(context, account, letter).catch((error: unknown) => error);
  expect(failure).toMatchObject({ code: 'MAIL_SMTP_SEND', message: expect.stringContaining(message()) });
  expect(await sentCopies()).toHaveLength(copies.length);
});

test('a wrong password and a port without a server are named, and the password is not', async () => {
  const wrong = sendMessage(context, { ...account, password: 'wrong-one' }, letter);
  await expect(wrong).rejects.toThrow(
    `${at()}, этап «авторизация». Не удалось войти на SMTP-сервер. Проверьте имя пользователя, пароль и разрешение на отправку. Код SMTP 535.`,
  );
  const closed = sendMessage(context, { ...account, smtp: { ...account.smtp, port: 1 } }, letter);
  await expect(closed).rejects.toThrow('SMTP localhost:1 (TLS), этап «подключение».');
  // Only one of these failures is worth an automatic retry.
  await expect(wrong).rejects.not.toBeInstanceOf(UnreachedServer);
  await expect(closed).rejects.toBeInstanceOf(UnreachedServer);
});

test('an encryption failure says that the letter may have arrived only once it was on its way', () => {
  const failure = { code: 'ESOCKET', originalCode: 'ERR_SSL_BAD_RECORD', command: 'CONN' };
  expect(smtpSendError(account, failure, 'nothing').message).toContain(
    'этап «шифрование». Не удалось установить TLS.',
  );
  expect(smtpSendError(account, failure, 'all').message).toContain('этап «подтверждение отправки».');
});

test.each([
  ['nothing', 'этап «SMTP-сеанс»'],
  ['a part', 'этап «SMTP-сеанс»'],
  ['all', 'Письмо могло быть принято.'],
] as const)('a connection lost when %s of the letter had left says so', (handedOver, text) => {
  const error = smtpSendError(account, { code: 'ECONNECTION', command: 'CONN' }, handedOver);
  expect(error.message).toContain(text);
  expect(error instanceof UnconfirmedDelivery).toBe(handedOver === 'all');
});

test("one refused recipient doesn't prevent delivery to the others", async () => {
  smtp.refusedRecipients.add('gone@velmora.test');
  const result = await sendMessage(context, account, { ...letter, cc: 'gone@velmora.test' });
  expect(result).toMatchObject({ accepted: [letter.to], rejected: ['gone@velmora.test'] });
});

test.each<[Partial<OutgoingMessage>, string | RegExp]>([
  [{ to: '' }, 'Добавьте получателя'],
  [{ to: 'boris@velmora.test, ' }, 'Некорректное поле: email'],
  [{ to: 'boris@velmora.test, Анна <anna>' }, /^Укажите корректный email$/],
  [{ subject: 'a\r\nBcc: all@velmora.test' }, 'Некорректное поле: subject'],
  [{ inReplyTo: '<1@x>\r\nBcc: a@b.ru' }, 'Некорректное поле: inReplyTo'],
  [{ attachments: Array(21).fill({ filename: 'a', content: Buffer.alloc(0) }) }, 'Не более 20 вложений'],
])('a letter with %j is refused before anything is sent', async (changes, message) => {
  await expect(sendMessage(context, account, { ...letter, ...changes })).rejects.toThrow(message);
  expect(smtp.received).toEqual([]);
});

test('attachments of more than 20 MiB in total are refused, exactly 20 MiB are accepted', async () => {
  const attached = (...sizes: number[]) => ({
    ...letter,
    attachments: sizes.map((size) => ({ filename: 'a', content: Buffer.alloc(size) })),
  });
  const most = 20 * 1024 * 1024;
  await expect(buildLetter(context, account, attached(most, 1), false)).rejects.toThrow('превышать 20 МБ');
  expect((await buildLetter(context, account, attached(most), false)).raw.length).toBeGreaterThan(most);
});

test('at most 100 people get one letter', () => {
  expect(() => recipients(Array(101).fill('a@b.ru'), 'cc')).toThrow('Не более 100 получателей');
});
