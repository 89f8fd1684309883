import { createTransport } from 'nodemailer';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { createAccessTokens } from '../../tests/mail-servers/access-tokens.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { type Smtp, startSmtp } from '../../tests/mail-servers/smtp.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import {
  type AuthorizationServer,
  startAuthorizationServer,
} from '../../tests/stand-ins/authorization-server.ts';
import { carryMailbox } from '../connected/carried-mailbox.ts';
import { createImapClient } from '../mail/imap/create-imap-client.ts';
import { createMailService } from '../mail/service/mail-service.ts';
import { createAccountOperations } from './account-operations.ts';
import { validateAccount } from './mail-account.ts';
import { createBrowserSignIn } from './sign-in/browser-sign-in.ts';
import { createMailOAuth } from './sign-in/mail-oauth.ts';
import { createMicrosoftOAuth } from './sign-in/microsoft-oauth.ts';

const anna = { email: 'anna@velmora.test', password: 'secret' };
/**
 * The servers accept this user by the password or by a token issued from accessTokens. The
 * password has no separators, so a test can paste it with some and compare.
 */
const gmail = {
  email: 'anna@gmail.com',
  password: 'abcdefghijklmnop',
  accessTokens: createAccessTokens(),
};
const outlook = { email: 'anna@outlook.com', password: 'unused', accessTokens: createAccessTokens() };
const yandex = { email: 'anna@yandex.com', password: 'ya-secret' };
/**
 * The servers know the Yandex user by this short login only. The full address in yandex is
 * refused, which forces the second attempt with the short one.
 */
const yandexShort = { email: 'anna', password: 'ya-secret' };
let imap: Dovecot;
let smtp: Smtp;
beforeAll(async () => {
  const users = [anna, gmail, outlook, yandexShort];
  imap = await startDovecot({ users });
  smtp = await startSmtp({ users });
});
afterAll(async () => {
  await imap.close();
  await smtp.close();
});

/** Connects every account to the test's own mail server. */
function localMail(connecting = () => {}) {
  // Host and port are replaced, but the provider is passed on, so its own rules still apply. The
  // callback runs before each IMAP client is created, which lets a test act in the middle of a
  // connection test.
  return createMailService({
    createImap(settings, provider) {
      connecting();
      return createImapClient({ ...settings, host: imap.host, port: imap.port }, provider);
    },
    // getSocket is left out, because a socket supplied by it would take the place of the
    // connection to the host and port set here.
    createTransport: ({ getSocket, ...options }) =>
      createTransport({ ...options, host: smtp.host, port: smtp.port, secure: true }),
  });
}

/**
 * The default mail service connects to exactly the servers named in the account, so it suits
 * accounts with local settings and tests that never connect.
 */
function createOperations(accounts: MailAccount[] = [], mail = createMailService()) {
  const profile = createProfileInMemory({ accounts });
  const copied: string[] = [];
  const operations = createAccountOperations({
    ...profile,
    mail,
    clipboard: { writeText: async (text) => void copied.push(text) },
    mailOAuth: { forget() {} },
    carryMailbox,
    signInWorks() {},
    syncMailboxChanges: async () => {},
  });
  // stored loads the profile on each call, so it shows what was written and not what an operation
  // returned.
  return { ...operations, profile, copied, stored: async () => (await profile.load()).accounts };
}
/**
 * A function, because imap and smtp get their values in beforeAll, after this line has run.
 */
const input = () => ({
  provider: 'custom' as const,
  ...anna,
  imap: { host: imap.host, port: imap.port, secure: true },
  smtp: { host: smtp.host, port: smtp.port, secure: true },
});

test("a mailbox is stored after both servers accept it, and can't be added twice", async () => {
  const { addAccount, copyAccountEmail, stored, copied } = createOperations();
  await expect(addAccount({ ...input(), password: 'wrong' })).rejects.toThrow(
    `IMAP localhost:${imap.port} (TLS): сервер отклонил вход.`,
  );
  // The IMAP settings and the password are right here, so the failure reported is that of SMTP.
  await expect(addAccount({ ...input(), smtp: { ...input().smtp, port: 1 } })).rejects.toThrow(
    'SMTP localhost:1 (TLS): не удалось соединиться с сервером.',
  );
  // Both attempts failed in the connection test, which comes before the write.
  expect(await stored()).toEqual([]);

  const added = await addAccount(input());
  expect(added).toMatchObject({ email: anna.email, displayName: 'anna' });
  // Searching the serialized account also finds a password in a nested field.
  expect(JSON.stringify(added)).not.toContain(anna.password);
  expect(await stored()).toMatchObject([{ id: added.id, password: anna.password }]);
  // The wrong password shows the order: the address is compared before any connection, otherwise
  // the server's refusal would be reported. The capitals show that case doesn't matter.
  await expect(addAccount({ ...input(), email: 'ANNA@velmora.test', password: 'wrong' })).rejects.toThrow(
    'Этот почтовый аккаунт уже добавлен.',
  );
  await copyAccountEmail(added.id);
  expect(copied).toEqual([anna.email]);
});

test('a stored password is never sent to a new server, and an edit of an account that has changed meanwhile is refused', async () => {
  const account = validateAccount({ ...input(), id: 'a' });
  const { updateAccount, stored, profile } = createOperations([account]);
  const dead = { ...input().imap, port: 1 };
  // An empty password means that none was typed. The edit is refused before a connection, as the
  // error doesn't mention the server.
  await expect(updateAccount({ id: 'a', imap: dead, password: '' })).rejects.toThrow(
    'Введите пароль приложения для изменённых настроек подключения.',
  );
  // With a typed password the connection is tried, and the error now comes from port 1.
  await expect(updateAccount({ id: 'a', imap: dead, password: 'new' })).rejects.toThrow('IMAP localhost:1');
  const renaming = updateAccount({ id: 'a', displayName: 'Анна', color: '#AABBCC' });
  expect(await renaming).toMatchObject({ displayName: 'Анна', color: '#aabbcc' });
  expect(await updateAccount({ id: 'a', color: '' })).not.toHaveProperty('color');

  // An edit without emoji or color runs the connection test. The change below is written during
  // that time, after this edit has read the account.
  const overtaken = updateAccount({ id: 'a', displayName: 'Аня' });
  await profile.mutate(({ accounts }) => Object.assign(accounts[0] ?? {}, { displayName: 'Анна П.' }));
  await expect(overtaken).rejects.toThrow('Настройки аккаунта изменились. Откройте их заново.');
  // The refused edit has left the other change in place.
  expect(await stored()).toMatchObject([{ displayName: 'Анна П.', password: anna.password }]);
});

test('only name and badge of a mailbox with a browser sign-in can be edited', async () => {
  const clientId = '0b1c2d3e-0000-4000-8000-00000000000a';
  const accounts = [
    { id: 'g', provider: 'gmail', email: 'g@gmail.com', oauth: { clientId: 'c', refreshToken: 'r' } },
    { id: 'o', provider: 'outlook', email: 'o@outlook.com', oauth: { clientId, mailbox: 'work' } },
  ].map(validateAccount);
  const { updateAccount, stored, profile } = createOperations(accounts);
  // Not awaited yet, so that the token changes between reading the account and writing it.
  const editing = updateAccount({ id: 'g', displayName: 'Почта' });
  // A refreshed token must not count as a change by someone else.
  await profile.mutate(({ accounts: [first] }) => Object.assign(first?.oauth ?? {}, { refreshToken: 'r2' }));
  expect(await editing).toMatchObject({ displayName: 'Почта' });
  // Both changes survive: the name is put on the account as it is at the time of the write, so the
  // older token 'r' doesn't come back.
  expect(await stored()).toMatchObject([{ displayName: 'Почта', oauth: { refreshToken: 'r2' } }, {}]);

  await expect(updateAccount({ id: 'g', password: 'p' })).rejects.toThrow(
    'Изменить способ входа можно через повторное подключение.',
  );
  // A name alone isn't enough to edit an Outlook mailbox that signs in through the browser. The
  // next edit passes because it also mentions the emoji, even though that is empty.
  await expect(updateAccount({ id: 'o', displayName: 'Работа' })).rejects.toThrow(
    'Переподключите этот почтовый аккаунт через Microsoft.',
  );
  expect(await updateAccount({ id: 'o', displayName: 'Работа', emoji: '' })).toMatchObject({
    displayName: 'Работа',
  });
});

test('an app password, with spaces as its provider displays it, replaces a browser sign-in', async () => {
  const accounts = [
    { id: 'g', provider: 'gmail', email: gmail.email, oauth: { clientId: 'c', refreshToken: 'r' } },
    { id: 'y', provider: 'yandex', email: yandex.email, oauth: { clientId: 'c', refreshToken: 'r' } },
  ].map(validateAccount);
  const { useMailAppPassword, updateAccount, addAccount, stored } = createOperations(accounts, localMail());
  // Holds a plain, a no-break, a thin and a zero-width space and a line break. All of them must go
  // for the password to match the one the server knows.
  const copied = 'abcd efgh\u00a0ijkl\u2009mnop\u200b\r\n';
  await useMailAppPassword({ accountId: 'g', password: copied });
  await useMailAppPassword({ accountId: 'y', password: yandex.password });
  // The Gmail account signs in with its full address. The Yandex one is stored with the short
  // login, the only one the server accepted.
  expect(await stored()).toMatchObject([
    { username: gmail.email, password: gmail.password },
    { username: 'anna', password: yandex.password },
  ]);
  // Account 'g' has a password by now, so this edit takes the path for password accounts, which
  // must remove the same spaces.
  await updateAccount({ id: 'g', password: copied });
  expect((await stored())[0]?.password).toBe(gmail.password);
  // On a custom server, spaces may be part of the password.
  await expect(addAccount({ ...input(), password: `${anna.password} ` })).rejects.toThrow('отклонил вход');
  // The first switch removed the browser sign-in of 'g', so there is nothing left to replace.
  await expect(useMailAppPassword({ accountId: 'g', password: 'x' })).rejects.toThrow(
    'Эта смена способа входа доступна для Gmail и Яндекс Почты, подключённых через браузер.',
  );
});

function createSignIn(authorization: AuthorizationServer, mail = localMail()) {
  const profile = createProfileInMemory();
  const signIn = {
    ...profile,
    fetchImpl: authorization.fetch,
    openExternal: authorization.openBrowser,
    env: {} as Record<string, string>,
  };
  const services = { mailOAuth: createMailOAuth(signIn), microsoftOAuth: createMicrosoftOAuth(signIn) };
  return {
    ...createBrowserSignIn({ ...profile, mail, carryMailbox, signInWorks() {}, ...services }),
    profile,
    env: signIn.env,
  };
}

test('a disconnected mailbox can be added again with its password and keeps its local data', async () => {
  const id = '00000000-0000-4000-8000-000000000001';
  // The owner 'o' matches the userId that the test puts into the profile's sync state. Together
  // with the status 'connected' this makes the mailbox count as taken.
  const connection = { id, ownerId: 'o', revision: 1, archiveMailboxId: 'a'.repeat(64) };
  const connected = (status: string) =>
    validateAccount({
      id: 'kept',
      provider: 'custom',
      email: anna.email,
      displayName: 'Дом',
      emoji: '🌿',
      cloudConnection: { ...connection, status },
    });
  const { host, port } = imap;
  const servers = {
    imap: { host, port, secure: true },
    smtp: { host: smtp.host, port: smtp.port, secure: smtp.secure },
  };
  // The page sends this name if the user has typed none.
  const input = { provider: 'custom' as const, displayName: 'anna', ...anna, ...servers };
  const { addAccount, profile, stored } = createOperations([connected('connected')]);
  await profile.mutate((document) => {
    document.sync = { token: 't', userId: 'o' };
  });
  // The same input succeeds further down, so it's the live connection that blocks it here.
  await expect(addAccount(input)).rejects.toThrow('уже добавлен');
  const marks = { Счета: { emoji: '🧾' } };
  const pictures = { mode: 'trusted' as const, senders: ['boris@mail.ru'], domains: [] };
  await profile.mutate((document) => {
    document.accounts = [connected('disconnected')];
    document.folderAppearances = { kept: marks };
    document.externalImagePreferences = { kept: pictures };
  });
  // The name 'anna' is what the page fills in by itself, so it must not replace the earlier name
  // 'Дом'.
  expect(await addAccount(input)).toMatchObject({ id: 'kept', displayName: 'Дом', emoji: '🌿' });
  expect(await stored()).toMatchObject([{ id: 'kept', password: anna.password }]);
  // Folder marks and picture settings are stored under the account id, so they fit the mailbox
  // again only because it got its old id 'kept'.
  expect(await profile.load()).toMatchObject({
    folderAppearances: { kept: marks },
    externalImagePreferences: { kept: pictures },
  });
});

test('a Gmail mailbox is connected through the browser once its mail servers accept the new access', async () => {
  // Declared with await using, so the server is closed when the test ends, even if it fails.
  await using authorization = await startAuthorizationServer();
  const { profile, env, ...operations } = createSignIn(authorization);
  const connect = () => operations.connectMailOAuth({ provider: 'gmail' });
  await expect(connect()).rejects.toThrow('Вход через Google пока недоступен.');
  // Without a client id the browser must not be opened at all.
  expect(authorization.authorizations).toEqual([]);

  env.VELMORA_GMAIL_CLIENT_ID = '1-a.apps.googleusercontent.com';
  env.VELMORA_GMAIL_CLIENT_SECRET = 's';
  await expect(connect()).rejects.toThrow(
    'Вход в браузере выполнен. IMAP imap.gmail.com:993 (TLS): сервер отклонил вход.',
  );
  expect(await profile.load()).toEqual({ accounts: [] });

  authorization.tokenReply = { access_token: gmail.accessTokens.issue().accessToken };
  const added = await connect();
  expect(added).toMatchObject({ email: gmail.email, authType: 'gmail-oauth', authRequired: false });
  const [stored] = (await profile.load()).accounts;
  // toEqual allows no further fields, so this also shows that the access token isn't stored.
  expect(stored?.oauth).toEqual({
    clientId: env.VELMORA_GMAIL_CLIENT_ID,
    refreshToken: expect.stringMatching(/^refresh-/),
  });
  await expect(connect()).rejects.toThrow('Этот почтовый аккаунт уже добавлен.');

  // Connecting again is refused for a known address, while reconnecting keeps the account and
  // renews its refresh token.
  const again = operations.reconnectMailOAuth({ accountId: added.id });
  expect(await again).toEqual(added);
  const [renewed] = (await profile.load()).accounts;
  expect(renewed?.oauth?.refreshToken).not.toBe(stored?.oauth?.refreshToken);
});

test('an Outlook mailbox is connected through the browser, unless the user cancels during its test', async () => {
  await using authorization = await startAuthorizationServer();
  authorization.tokenReply = { access_token: outlook.accessTokens.issue().accessToken };
  let cancelDuringTest = true;
  // Cancels when the IMAP client is created: the browser sign-in is done by then, but nothing is
  // stored. operations is declared below, which works because the callback runs later.
  const mail = localMail(() => {
    if (cancelDuringTest) void operations.cancelMicrosoftAuth();
  });
  const { profile, ...operations } = createSignIn(authorization, mail);
  // Typed in capitals to show that the id is stored in lower case. The empty tenant below becomes
  // 'common'.
  const clientId = '0B1C2D3E-0000-4000-8000-00000000000A';
  const connect = (mailbox: 'personal' | 'work') =>
    operations.connectMicrosoft({ email: outlook.email, clientId, tenant: '', mailbox });
  await expect(connect('personal')).rejects.toMatchObject({ code: 'MICROSOFT_CANCELLED' });
  // The cancelled attempt leaves no account, although the authorization server had already granted
  // access.
  expect(await profile.load()).toEqual({ accounts: [] });

  cancelDuringTest = false;
  const oauth = { clientId: clientId.toLowerCase(), tenant: 'common', mailbox: 'work' };
  expect(await connect('work')).toMatchObject({ oauth: { ...oauth, needsAuthorization: false } });
  expect((await profile.load()).accounts).toMatchObject([
    { email: outlook.email, oauth: { ...oauth, refreshToken: expect.stringMatching(/^refresh-/) } },
  ]);
});
