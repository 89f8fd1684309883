/*
 * Browser tests of the sync settings: signing in and out, registration, password recovery,
 * conflicts, the accounts file and a build without a service. Most open the settings through
 * openSync, which puts a scripted service behind the bridge and returns it. Assigning a new state
 * to that object has no effect on the page until the program next calls getState, as it does after
 * a step. The tests then judge the result by visible text, focus and the arguments of the bridge
 * calls.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { SyncDevice, TransferPreview } from '../../shared/sync/operations.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { openProgram } from '../testing/open-program.tsx';
import { testAccount } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

/**
 * The exact match matters: 'Отключить' must find the button in the confirmation and not 'Отключить
 * устройство Ноутбук'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true });

const SIGNED_OUT: SyncPublicState = { email: '', connected: false };
const SIGNED_IN: SyncPublicState = {
  email: 'anna@example.test',
  connected: true,
  userId: 'anna',
  auto: { status: 'ready' },
};
/**
 * One account that differs from the local one, one that is new, and one group of settings, so that
 * a review has each kind of entry. The capital letter in the first address must come back
 * unchanged in replaceEmails.
 */
const PREVIEW: TransferPreview = {
  id: 'preview',
  accounts: [
    { email: 'Anna@example.test', displayName: 'Анна', localDisplayName: 'Анна Белова', status: 'changed' },
    { email: 'studio@example.test', displayName: 'Студия', status: 'new' },
  ],
  settings: ['Подписи писем'],
};

/** Opens the sync settings with a scripted service. */
async function openSync(first: SyncPublicState, served: Partial<DesktopBridge>) {
  await page.viewport(1000, 900);
  document.documentElement.style.setProperty('--motion', '0s');
  // An object instead of a plain variable, so that getState reads the current value at each call
  // and a test can replace it later.
  const service = { sync: first };
  await openProgram([], {
    getState: async () => ({ ...initialStateSnapshot, accounts: [testAccount], sync: service.sync }),
    syncAuth: async () => {},
    ...served,
  });
  // Matches by the end of the name, so other text may stand before it.
  await page.getByRole('button', { name: /Настройки синхронизации$/ }).click();
  await expect.element(dialog('Настройки')).toBeVisible();
  return service;
}

test('after a refused sign-in the address is kept and the password cleared; then the devices are listed', async () => {
  // The times have no zone, so they are parsed as local time and appear as 09:12 wherever the test
  // runs.
  const devices: SyncDevice[] = [
    { id: 'here', name: 'Студия', current: true, expiresAt: Date.parse('2026-04-04T09:12') },
    { id: 'there', name: 'Ноутбук', current: false, expiresAt: Date.parse('2026-04-02T21:47') },
  ];
  const revokeSyncDevice = vi.fn(async () => {});
  // Refuses anything but the full phrase. The scripted service is assigned only after openSync
  // returns, which is early enough, because this function first runs when the form is submitted.
  const syncAuth = vi.fn(async ({ password }: { password: string }) => {
    if (password !== 'двенадцать букв') throw new Error('Сервер отклонил вход.');
    service.sync = SIGNED_IN;
  });
  const service = await openSync(SIGNED_OUT, {
    syncAuth,
    listSyncDevices: async () => ({ devices }),
    revokeSyncDevice,
    // The run itself succeeds but leaves the account signed out, as if the session had been ended
    // elsewhere.
    syncRunAuto: async () => {
      service.sync = SIGNED_OUT;
    },
  });
  await expectAccessible();

  await field('Email аккаунта приложения').fill('anna@example.test');
  // Ten characters, fewer than the twelve required of a new password. Signing in sets no minimum,
  // so the attempt reaches the service and is refused there.
  await userEvent.keyboard('{Tab}двенадцать{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Сервер отклонил вход.');
  await expect.element(field('Email аккаунта приложения')).toHaveValue('anna@example.test');
  await expect.element(field('Пароль аккаунта')).toHaveValue('');
  // The focus must be back in the emptied field, because the next line types without clicking
  // first.
  await expect.element(field('Пароль аккаунта')).toHaveFocus();
  await userEvent.keyboard('двенадцать букв{Enter}');

  await expect.element(page.getByText('Синхронизация включена')).toBeVisible();
  await expect.element(page.getByText('Этот ПК · Сессия до 4 апр. 2026 г., 09:12')).toBeVisible();
  // This computer is listed but has no button to disconnect it; that is done by signing out.
  await expect.element(button('Отключить устройство Студия')).not.toBeInTheDocument();
  await expectAccessible();
  await button('Отключить устройство Ноутбук').click();
  // Answers the confirmation; the button in the row only opened it.
  await button('Отключить').click();
  await expect.element(page.getByText('Ноутбук')).not.toBeInTheDocument();
  expect(revokeSyncDevice).toHaveBeenCalledWith({ id: 'there' });

  // Another computer has already signed this one out.
  await button('Синхронизировать сейчас').click();
  // The bridge call didn't fail. The message comes from change, which saw connected go from true
  // to false during a step other than 'logout'.
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Сессия синхронизации завершилась. Войдите снова.');
  await expect.element(button('Войти в аккаунт')).toBeVisible();
});

test('a new account is created in the browser, or here if the service has no page for it', async () => {
  // One answer for each click: the first opens the page in the browser, the second reports that
  // there is none.
  const answers = [true, false];
  await openSync(SIGNED_OUT, { openSyncWebRegistration: async () => answers.shift() ?? false });
  await button('Создать аккаунт').click();
  await expect.element(page.getByText('Форма регистрации открыта в браузере')).toBeVisible();
  // After the browser has opened, the form must still be in sign-in mode.
  await expect.element(button('Войти в аккаунт')).toBeVisible();
  await button('Создать аккаунт').click();
  // The limit exists only in registration mode, so it shows that the form has switched.
  await expect.element(field('Пароль аккаунта')).toHaveAttribute('minlength', '12');
});

test('password recovery uses the signed-in address, and the focus stays in the form', async () => {
  const requestSyncPasswordRecovery = vi.fn(async () => {});
  // Signed in, but with the data locked: fetching from the server isn't offered, and recovery is.
  const locked: SyncPublicState = { ...SIGNED_IN, dataKeyLocked: true };
  await openSync(locked, { requestSyncPasswordRecovery });
  await expect.element(button('Получить с сервера')).not.toBeInTheDocument();
  await button('Восстановить доступ').click();
  await expect.element(field('Email аккаунта приложения')).toHaveFocus();
  // The field is read-only while signed in, so the 'x' must not reach the address, as the expected
  // call below shows, while Enter still submits the form.
  await userEvent.keyboard('x{Enter}');
  await expect.element(page.getByText(/письмо со ссылкой появится во входящих/)).toBeVisible();
  expect(requestSyncPasswordRecovery).toHaveBeenCalledWith({ email: 'anna@example.test' });
  await button('Вернуться к аккаунту').click();
  // Otherwise another Enter would press the button beside it.
  await expect.poll(() => document.activeElement?.textContent).toBe('anna@example.test');
});

test('a sync conflict is solved after reviewing the server copy', async () => {
  // The first attempt to apply fails and later ones succeed, which lets the test try again within
  // the same review.
  const applyTransfer = vi
    .fn<DesktopBridge['applyTransfer']>()
    .mockRejectedValueOnce(new Error('Данные изменились.'))
    .mockResolvedValue({ added: 1, replaced: 1, kept: 0 });
  const discardTransfer = vi.fn(async () => {});
  const conflict: SyncPublicState = {
    ...SIGNED_IN,
    auto: { status: 'conflict', conflicts: ['anna@example.test'], settingsConflicts: ['Подписи писем'] },
  };
  await openSync(conflict, { syncPull: async () => PREVIEW, applyTransfer, discardTransfer });
  // The alert has to name both the account and the settings in conflict, in this order.
  await expect.element(page.getByRole('alert')).toHaveTextContent(/anna@example.test.*Подписи писем/);

  const review = dialog('Проверка переноса аккаунтов и настроек');
  await button('Получить с сервера').click();
  await expect.element(review).toBeVisible();
  // The review takes the place of the settings dialog, and cancelling brings that dialog back.
  await expect.element(dialog('Настройки')).not.toBeInTheDocument();
  await button('Отмена').click();
  await expect.element(dialog('Настройки')).toBeVisible();
  // A preview that is turned down has to be discarded by its id.
  expect(discardTransfer).toHaveBeenLastCalledWith('preview');

  await button('Получить с сервера').click();
  await expectAccessible();
  // Only the changed account needs this choice. The new studio address is left alone and doesn't
  // appear in replaceEmails below.
  await page.getByRole('group', { name: 'Настройки Anna@example.test' }).getByText('Взять из копии').click();
  await page
    .getByRole('group', { name: 'Какие настройки использовать' })
    .getByText('Оставить текущие')
    .click();
  await button('Применить').click();
  // The review stays open after the refusal and keeps the choices, so the second click sends them
  // without choosing again.
  await expect.element(review.getByRole('alert')).toHaveTextContent('Данные изменились.');
  await button('Применить').click();
  await expect
    .element(page.getByText('Добавлено: 1 · Заменено: 1 · Сохранено: 0', { exact: true }))
    .toBeVisible();
  expect(applyTransfer).toHaveBeenLastCalledWith({
    id: 'preview',
    replaceEmails: ['Anna@example.test'],
    applySettings: false,
  });

  await button('Получить с сервера').click();
  await expect.element(review).toBeVisible();
  // Unlike the cancel button, which led back to the settings, Escape leaves no dialog open.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Once for the cancel button and once for Escape. The preview that was applied in between adds
  // no call, nor does the refused attempt.
  expect(discardTransfer).toHaveBeenCalledTimes(2);
});

test('an accounts file is imported after a review, and a wrong password can be corrected', async () => {
  // Takes the settings out of the preview, since this file holds accounts only.
  const { settings, ...accountsOnly } = PREVIEW;
  // Three imports in a row: a wrong password, an answer without a preview, and a preview to
  // review.
  const importVault = vi
    .fn<DesktopBridge['importVault']>()
    .mockRejectedValueOnce(new Error('Не удалось расшифровать хранилище.'))
    .mockResolvedValueOnce(null)
    .mockResolvedValue(accountsOnly);
  const applyTransfer = vi.fn(async () => ({ added: 1, replaced: 0, kept: 1 }));
  await openSync(SIGNED_OUT, { exportVault: async () => true, importVault, applyTransfer });
  const phrase = field('Пароль для файла');

  await button('Импорт файла').click();
  await phrase.fill('двенадцать букв');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Не удалось расшифровать хранилище.');
  // The phrase is cleared after a failure, so it has to be typed again in full.
  await expect.element(phrase).toHaveValue('');
  await phrase.fill('двенадцать букв');
  await userEvent.keyboard('{Enter}');
  // The null answer opens no review. The user is back in the settings with the focus on the import
  // button, which the next Enter presses.
  await expect.element(dialog('Настройки')).toBeVisible();
  await expect.element(button('Импорт файла')).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await phrase.fill('двенадцать букв');
  await userEvent.keyboard('{Enter}');
  await expect.element(dialog('Проверка переноса аккаунтов')).toBeVisible();
  await button('Применить').click();
  await expect
    .element(page.getByText('Добавлено: 1 · Заменено: 0 · Сохранено: 1', { exact: true }))
    .toBeVisible();
  // Nothing was chosen for the changed account, so it isn't replaced, and without settings in the
  // preview no applySettings is expected.
  expect(applyTransfer).toHaveBeenCalledWith({ id: 'preview', replaceEmails: [] });
});

test('a build without a sync service still offers the accounts file', async () => {
  await page.viewport(1000, 900);
  // Keeps the literal type true, which would otherwise widen to boolean in this object.
  const snapshot = { ...initialStateSnapshot, accounts: [testAccount], withoutSyncService: true as const };
  await openProgram([], { getState: async () => snapshot });
  await button('Настройки').click();
  // None of these entries may appear without a service. The section for the backup is reached by
  // its own name instead, and it offers the file but no sign-in form.
  for (const name of [/Настройки синхронизации$/, /Почта на всех устройствах/, 'Адресная книга'])
    await expect.element(page.getByRole('button', { name })).not.toBeInTheDocument();
  await button('Синхронизация и резервная копия').click();
  await expect.element(button('Экспорт файла')).toBeVisible();
  await expect.element(page.getByText('не указан сервер Velmora Sync')).toBeVisible();
  await expect.element(field('Email аккаунта приложения')).not.toBeInTheDocument();
});
