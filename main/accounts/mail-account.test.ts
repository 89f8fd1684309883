/*
 * Runs sample accounts of each sign-in kind through `validateAccount` and checks the forms derived
 * from the result. The samples are deliberately untidy (capital letters, a port as text, a missing
 * `secure`), so one set covers both normalising and refusing. Most cases spread a valid sample and
 * change a single part, which ties the expected message to that part.
 */
import { expect, test } from 'vitest';
import { publicAccount, validateAccount, withoutAccountGrant } from './mail-account.ts';

const cloud = { id: 'c1', ownerId: 'u1', status: 'connected', revision: 1 };
const servers = {
  imap: { host: 'IMAP.example.org', port: '993', secure: true },
  smtp: { host: 'smtp.example.org', port: 587 },
};
/**
 * The spaces in the password are part of the test: it must come back untrimmed, since a trimmed
 * one would be a different password.
 */
const password = { id: 'p', provider: 'custom', email: 'anna@example.org', password: ' a b ', ...servers };
const gmail = { id: 'g', provider: 'gmail', email: 'anna@gmail.com', oauth: { clientId: 'client' } };
const yandex = { ...gmail, provider: 'yandex' };
/**
 * Tenant `consumers` and mailbox `personal` belong together. With a sync service connection, one
 * without the other is refused, as the `common` case below shows.
 */
const outlook = {
  id: 'o',
  provider: 'outlook',
  email: 'anna@outlook.com',
  oauth: { clientId: '00000000-0000-0000-0000-00000000000A', tenant: 'consumers', mailbox: 'personal' },
};
/**
 * Has neither a login nor servers at the top level, because a managed mailbox is refused if it
 * carries any. The IMAP host tests two conversions at once: non-ASCII letters and a final dot.
 */
const managed = {
  id: 'm',
  provider: 'custom',
  email: 'anna@пример.рф',
  cloudConnection: {
    ...cloud,
    archiveMailboxId: 'a'.repeat(64),
    imapServers: { imapHost: 'почта.рф.', smtpHost: 'smtp.example.org', smtpPort: 465 },
  },
};

test.each([
  ['a password account', password],
  ['a Gmail account held here', { ...gmail, oauth: { clientId: 'client', refreshToken: 'r' } }],
  [
    'a Yandex account held here',
    { ...yandex, oauth: { clientId: 'c', accessToken: 'a', accessTokenExpiresAt: 9 } },
  ],
  ['an Outlook account held by the sync service', { ...outlook, cloudConnection: cloud }],
  ['a managed IMAP mailbox', managed],
])('validating %s twice changes nothing, and the page gets no secret of it', (_kind, input) => {
  const account = validateAccount(input);
  // Accounts are validated both when read and when stored, so the normalised form must itself be
  // valid input and come out unchanged.
  expect(validateAccount(account)).toEqual(account);
  const shown = JSON.stringify(publicAccount(account));
  // The pattern looks for quoted key names in the JSON, so a secret moved to a key with another
  // name would not be noticed here.
  expect(shown).not.toMatch(/"(password|username|refreshToken|accessToken|ownerId|archiveMailboxId)"/);
});

test('missing values come from the address and the provider', () => {
  expect(validateAccount(password)).toMatchObject({
    displayName: 'anna',
    username: 'anna@example.org',
    password: ' a b ',
    imap: { host: 'imap.example.org', port: 993, secure: true },
    smtp: { host: 'smtp.example.org', port: 587, secure: false },
  });
  const short = validateAccount({ provider: 'yandex', email: 'Anna@Yandex.RU', password: 'x' });
  expect(short).toMatchObject({ username: 'Anna', imap: { host: 'imap.yandex.ru' } });
  expect(short.id).toMatch(/^[0-9a-f-]{36}$/);
  // Every plain object inherits a `constructor` property, so a careless lookup by provider name
  // would find something. It must count as an unknown provider.
  expect(validateAccount({ ...password, provider: 'constructor' }).provider).toBe('custom');
  // An OAuth account takes its servers from the provider, even if the input names others.
  expect(validateAccount({ ...gmail, ...servers }).imap?.host).toBe('imap.gmail.com');
  // Without `oauth` this is a password account, and its connection is dropped instead of causing
  // an error.
  expect(
    validateAccount({ ...gmail, oauth: undefined, password: 'x', cloudConnection: cloud }),
  ).not.toHaveProperty('cloudConnection');
  expect(validateAccount(managed).cloudConnection?.imapServers?.imapHost).toBe('xn--80a1acny.xn--p1ai');
});

const LINK = 'Некорректное подключение почты через Velmora.';
const TOKEN = 'Недействительный токен почтового аккаунта.';
// Validation stops at the first broken rule, so a row must be valid in everything checked before
// its own fault. Otherwise another message would appear.
test.each([
  [{ ...password, email: 'anna@localhost' }, 'Укажите корректный email'],
  [{ ...password, displayName: ' ' }, 'Некорректное поле: displayName'],
  [{ ...password, password: '' }, 'Введите пароль приложения почтового сервиса'],
  [{ ...password, imap: undefined }, 'Не заданы настройки imap'],
  [
    { ...password, imap: { ...servers.imap, secure: false } },
    'Для IMAP обязательно защищённое TLS-соединение',
  ],
  [{ ...password, imap: { ...servers.imap, host: 'a..b' } }, 'Некорректное имя почтового сервера'],
  [{ ...password, smtp: { host: 'ab', port: 465 } }, 'Выберите TLS или обязательный STARTTLS для SMTP'],
  [{ ...gmail, oauth: { clientId: 'c', accessToken: 'a', accessTokenExpiresAt: 9 } }, TOKEN],
  [
    { ...yandex, oauth: { clientId: 'c', refreshToken: 'r', accessToken: 'a', accessTokenExpiresAt: 9 } },
    TOKEN,
  ],
  [{ ...password, oauth: { clientId: 'c' } }, 'Для этого почтового сервиса вход через OAuth недоступен.'],
  [{ ...managed, password: 'x' }, LINK],
  [{ ...outlook, oauth: { ...outlook.oauth, tenant: 'common' }, cloudConnection: cloud }, LINK],
  [{ ...gmail, oauth: { clientId: 'c', refreshToken: 'r' }, cloudConnection: cloud }, LINK],
  [
    { ...gmail, cloudConnection: { ...cloud, methodSwitch: { provider: 'gmail', target: 'oauth' } } },
    'Некорректный способ входа в почту.',
  ],
  [
    {
      ...managed,
      cloudConnection: { ...cloud, imapServers: { imapHost: '0x7f.1', smtpHost: 'a.b', smtpPort: 465 } },
    },
    'Укажите имена серверов IMAP и SMTP и выберите порт SMTP 465 или 587.',
  ],
])('a broken account is refused (%#)', (input, message) => {
  expect(() => validateAccount(input)).toThrow(message);
});

test('a Yandex account with only an access token needs a new sign-in after that has expired', () => {
  const until = (accessTokenExpiresAt: number) =>
    publicAccount({ ...yandex, oauth: { clientId: 'c', accessToken: 'a', accessTokenExpiresAt } });
  // The expiry is in milliseconds: one minute ahead is still fresh, while 1 lies just after the
  // start of 1970.
  expect(until(Date.now() + 60_000)).toMatchObject({ authType: 'yandex-oauth', authRequired: false });
  expect(until(1)).toMatchObject({ authRequired: true });
});

test('an account without its grant lacks only the tokens and the sync service connection', () => {
  const plain = validateAccount(password);
  // `toBe` demands the same object: with no `oauth` there is nothing to remove and no copy is
  // made.
  expect(withoutAccountGrant(plain)).toBe(plain);
  const linked = validateAccount({ ...outlook, cloudConnection: cloud });
  const local = validateAccount({ ...outlook, oauth: { ...outlook.oauth, refreshToken: 'r' } });
  // One account has a connection and the other a refresh token. Once both are gone, the same
  // mailbox must compare as equal wherever its grant is held.
  expect(withoutAccountGrant(linked)).toEqual(withoutAccountGrant(local));
  expect(withoutAccountGrant(local).oauth).not.toHaveProperty('refreshToken');
});
