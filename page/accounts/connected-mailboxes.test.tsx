import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { MailboxShareResult } from '../../shared/connected/operations.ts';
import type { CursorListing } from '../../shared/mail/listing.ts';
import { openProgram } from '../testing/open-program.tsx';
import { scriptedBridge, testAccount } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const signedIn = { email: 'anna@example.test', connected: true, userId: 'anna' };

async function open(change: Partial<StateSnapshot>, served: Partial<DesktopBridge>) {
  await page.viewport(1440, 900);
  const snapshot: StateSnapshot = {
    ...initialStateSnapshot,
    accounts: [testAccount],
    sync: signedIn,
    mailConnections: { providers: ['gmail'], personalImap: true },
    ...change,
  };
  await openProgram([], {
    getState: async () => ({ ...snapshot }),
    updateAccount: async () => testAccount,
    ...served,
  });
  return snapshot;
}

async function openSettings(...given: Parameters<typeof open>) {
  const snapshot = await open(...given);
  await button('Настройки').click();
  return snapshot;
}

test('a mailbox that needs a new sign-in can be reconnected only with its password', async () => {
  const connectManagedImapMailbox = vi.fn(async (_: object) => testAccount);
  const { listMessages } = scriptedBridge([]);
  const message = 'Почта требует повторного подключения. Откройте настройки этого ящика.';
  await open(
    {
      accounts: [
        { ...testAccount, cloudConnection: { id: 'c', status: 'reconnect_required', methodEpoch: 1 } },
      ],
    },
    {
      connectManagedImapMailbox,
      listMessages: async (query) => ({
        ...((await listMessages?.(query)) as CursorListing),
        errors: query.cacheOnly ? [] : [{ accountId: 'a', message }],
      }),
    },
  );
  await button('Настроить').click();
  await expect.element(page.getByText('anna@example.test · Требуется повторный вход')).toBeVisible();
  await expect.element(button('Подключить снова')).toBeDisabled();
  await page.getByLabelText('Пароль для почтовой программы').fill('secret');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Ящик подключён на всех устройствах')).toBeVisible();
  expect(connectManagedImapMailbox.mock.calls).toEqual([[{ accountId: 'a', password: 'secret' }]]);
});

test('a sign-in in the browser can be cancelled in the dialog, which stays open and says so', async () => {
  const signIn = Promise.withResolvers<never>();
  const cancelCloudMailboxAuth = async () => signIn.reject(new Error('Подключение почты отменено.'));
  const cloudConnection = { id: 'c', status: 'disconnected' } as const;
  await openSettings(
    { accounts: [{ ...testAccount, provider: 'gmail', cloudConnection }] },
    { connectCloudMailbox: () => signIn.promise, cancelCloudMailboxAuth },
  );
  await button('Настроить аккаунт anna@example.test').click();
  await button('Подключить снова').click();
  await expect.element(page.getByText('Завершите вход в браузере.')).toBeVisible();
  await button('Отменить вход').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Подключение почты отменено.');
  await expect.element(button('Подключить снова')).toBeEnabled();
});

test('an appearance changed on another device must be loaded before it can be replaced', async () => {
  const changedElsewhere = 'Оформление ящика изменилось на другом устройстве. Откройте сохранённую версию.';
  const setMailboxAppearance = vi.fn<DesktopBridge['setMailboxAppearance']>();
  setMailboxAppearance.mockRejectedValueOnce(new Error(changedElsewhere)).mockResolvedValue(undefined);
  const cloudConnection = { id: 'c', status: 'connected' } as const;
  const snapshot = await openSettings(
    { accounts: [{ ...testAccount, cloudConnection }], mailboxAppearance: { a: { name: 'Работа' } } },
    { setMailboxAppearance },
  );
  await button('Настроить аккаунт anna@example.test').click();
  const name = page.getByLabelText('Название аккаунта');
  await name.fill('Студия');
  await userEvent.keyboard('{Enter}');
  snapshot.mailboxAppearance = { a: { name: 'Мастерская', emoji: '🎨' } };
  await button('Загрузить сохранённое оформление').click();
  await expect.element(name).toHaveValue('Мастерская');
  await name.fill(' Студия ');
  await button('Сохранить оформление').click();
  await expect.element(page.getByText('Настройки почтового аккаунта сохранены')).toBeVisible();
  expect(setMailboxAppearance).toHaveBeenLastCalledWith({
    accountId: 'a',
    appearance: { name: 'Студия' },
    base: { name: 'Мастерская', emoji: '🎨' },
  });
});

test('deselected mailboxes stay on this computer, and only failed ones are tried again', async () => {
  const mailboxes = ['a', 'b', 'c', 'd', 'e'].map((id) => ({
    id,
    email: `${id}@example.test`,
    displayName: '',
  }));
  const answers: MailboxShareResult[][] = [
    [
      { accountId: 'a', status: 'connected' },
      { accountId: 'b', status: 'failed', error: 'Почтовый сервер отклонил сохранённый пароль.' },
    ],
    [
      { accountId: 'b', status: 'connected' },
      { accountId: 'd', status: 'already-connected' },
    ],
  ];
  const shareMailboxes = vi.fn(async (_: object) => answers.shift() ?? []);
  const listShareableMailboxes = vi.fn(async () => mailboxes);
  const snapshot = await openSettings({}, { listShareableMailboxes, shareMailboxes });
  await button('Подключить на всех устройствах').click();
  await page.getByRole('listitem').filter({ hasText: 'e@example.test' }).click();
  await button('Подключить выбранные').click();
  expect(shareMailboxes).toHaveBeenCalledWith({ accountIds: ['a', 'b', 'c', 'd'], syncOwner: 'anna' });
  await expect.element(page.getByText('Подключено ящиков: 1 из 4')).toBeVisible();
  await expect.element(page.getByText('Сервер не подтвердил подключение.').first()).toBeVisible();
  await expect.element(button('Повторить неудачные')).toHaveFocus();

  listShareableMailboxes.mockResolvedValue(mailboxes.slice(1, 2));
  // The answer was lost, but the service has connected the mailbox.
  const cloudConnection = { id: 'd', status: 'connected' } as const;
  snapshot.accounts = [...snapshot.accounts, { ...testAccount, id: 'd', cloudConnection }];
  snapshot.sync = { ...signedIn, userId: 'boris' };
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Ящик больше недоступен для подключения.')).toBeVisible();
  expect(shareMailboxes).toHaveBeenLastCalledWith({ accountIds: ['b', 'd'], syncOwner: 'anna' });

  await expect.element(page.getByText('Аккаунт Velmora Sync изменился.')).toBeVisible();
  await expect.element(button('Повторить неудачные')).toBeDisabled();
});

test("Enter in the name field saves the name and doesn't open the browser", async () => {
  const updateAccount = vi.fn(async (_: object) => testAccount);
  const accountReconnectMailOAuth = vi.fn(async () => testAccount);
  await openSettings(
    { accounts: [{ ...testAccount, provider: 'gmail', authType: 'gmail-oauth' }] },
    { updateAccount, accountReconnectMailOAuth },
  );
  await button('Настроить аккаунт anna@example.test').click();
  await page.getByLabelText('Название аккаунта').fill('Личная');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => updateAccount.mock.calls).toEqual([[{ id: 'a', displayName: 'Личная' }]]);
  expect(accountReconnectMailOAuth).not.toHaveBeenCalled();
});

test('a new password keeps the name, mark and servers that another computer has changed meanwhile', async () => {
  const updateAccount = vi.fn(async (_: object) => testAccount);
  const onAccountsChanged = vi.fn((_: () => void) => () => {});
  const servers = (host: string) => {
    const server = { host, port: 993, secure: true };
    return { imap: server, smtp: server };
  };
  const snapshot = await openSettings(
    { accounts: [{ ...testAccount, ...servers('old.test') }] },
    { updateAccount, onAccountsChanged },
  );
  await button('Настроить аккаунт anna@example.test').click();
  await page.getByLabelText('Пароль для почтовой программы').fill('secret');
  snapshot.accounts = [{ ...testAccount, displayName: 'Студия', emoji: '🎨', ...servers('new.test') }];
  for (const [tell] of onAccountsChanged.mock.calls) tell();
  await expect.element(page.getByLabelText('Название аккаунта')).toHaveValue('Студия');
  await userEvent.keyboard('{Enter}');
  await expect
    .poll(() => updateAccount.mock.calls)
    .toEqual([[{ id: 'a', displayName: 'Студия', password: 'secret', ...servers('new.test') }]]);
});
