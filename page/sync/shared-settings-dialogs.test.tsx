/*
 * Browser tests of two dialogs that change settings shared between devices. Each test opens the
 * whole program on a scripted bridge and keeps hold of the snapshot behind it. Changing that
 * object plays the part of a change made elsewhere, which the program sees at its next getState.
 * Both tests go through a refused first attempt and a successful second one.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import { openProgram } from '../testing/open-program.tsx';
import { testAccount } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * The returned object is the one getState copies from, so later edits to it reach the program. The
 * copy is made anew for each call, and the entries in served come last and can replace getState
 * itself.
 */
async function open(change: Partial<StateSnapshot>, served: Partial<DesktopBridge>) {
  await page.viewport(1440, 900);
  const snapshot: StateSnapshot = { ...initialStateSnapshot, accounts: [testAccount], ...change };
  await openProgram([], { getState: async () => ({ ...snapshot }), ...served });
  return snapshot;
}

test('the user chooses between two versions of the settings, again if they have changed meanwhile', async () => {
  // Kept pending so that the test can look at the dialog while the first choice is still being
  // sent.
  const answer = Promise.withResolvers<void>();
  const resolveWorkspaceConflict = vi.fn<DesktopBridge['resolveWorkspaceConflict']>();
  // The first call returns the pending promise; later ones succeed and remove the conflict flag,
  // which the refresh after the choice then picks up.
  resolveWorkspaceConflict.mockReturnValueOnce(answer.promise).mockImplementation(async () => {
    delete snapshot.workspaceConflict;
  });
  const snapshot = await open(
    {
      workspaceConflict: true,
      workspaceConflictSettings: ['Сохранённые поиски'],
      workspaceSyncError: 'Настройки различаются.',
    },
    { resolveWorkspaceConflict },
  );
  await button('Выбрать настройки').click();
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Сохранённые поиски');
  await button('Из браузера').click();
  await expect.element(button('Из приложения')).toBeDisabled();
  // Pressed while the answer is pending, so it must not close the dialog: the error and the second
  // choice below need it open.
  await userEvent.keyboard('{Escape}');
  answer.reject(new Error('Настройки почты изменились.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Настройки почты изменились.');
  await button('Из приложения').click();
  await expect.element(page.getByText('Настройки почты синхронизированы')).toBeVisible();
  expect(resolveWorkspaceConflict.mock.calls).toEqual([['browser'], ['windows']]);
  await expect.element(button('Выбрать настройки')).not.toBeInTheDocument();
});

test('a sender name changed elsewhere must be loaded before it can be replaced', async () => {
  const setSenderDisplayName = vi.fn(async ({ displayName, base }: { displayName: string; base: string }) => {
    // Plays the service's check: a save is refused unless its base equals the name stored at that
    // moment.
    if (base !== snapshot.senderDisplayNames.a) throw new Error('Имя отправителя изменилось.');
    return displayName;
  });
  const snapshot = await open(
    {
      accounts: [{ ...testAccount, cloudConnection: { id: 'c', status: 'connected' } }],
      sync: { email: 'anna@example.test', connected: true },
      senderDisplayNames: { a: 'Анна' },
    },
    { setSenderDisplayName },
  );
  await button('Настройки').click();
  await expect.element(page.getByText('anna@example.test · Подключён на всех устройствах')).toBeVisible();
  await button('Имя отправителя для anna@example.test').click();
  const field = page.getByRole('textbox', { name: /Имя отправителя/ });
  await expect.element(field).toHaveFocus();
  // The text still equals the loaded name, so there is nothing to save.
  await expect.element(button('Сохранить')).toBeDisabled();
  // Changes the name after the dialog has loaded 'Анна'. The next save therefore carries the base
  // 'Анна', no longer matches 'Анна Б.' and is refused.
  snapshot.senderDisplayNames = { a: 'Анна Б.' };
  await field.fill(' Анна Белова ');
  await userEvent.keyboard('{Enter}');
  await button('Загрузить сохранённую версию').click();
  await expect.element(field).toHaveValue('Анна Б.');
  // Clearing the field is a valid edit, and the reload has moved the base to 'Анна Б.', so this
  // save goes through.
  await field.fill('');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Имя отправителя сохранено')).toBeVisible();
  expect(setSenderDisplayName).toHaveBeenLastCalledWith({ accountId: 'a', displayName: '', base: 'Анна Б.' });
});
