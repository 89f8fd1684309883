import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { openSharedDocument, scriptedBridge } from '../testing/scripted-bridge.ts';
import { WorkspaceContext } from '../workspace/workspace.ts';
import NotificationSettingsDialog from './notification-settings-dialog.tsx';

test('loading the settings can be retried, and only valid quiet hours are saved', async () => {
  const stored: NotificationPreferences = {
    accountIds: [],
    showPreview: true,
    quietEnabled: true,
    quietStart: '22:00',
    quietEnd: '08:00',
  };
  const getNotificationPreferences = vi.fn(async () => stored);
  getNotificationPreferences.mockRejectedValueOnce(new Error('Профиль занят.'));
  const setNotificationPreferences = vi.fn(async (preferences: NotificationPreferences) => preferences);
  const { workspace, end } = await openSharedDocument(
    scriptedBridge([], { getNotificationPreferences, setNotificationPreferences }),
  );
  const onClose = vi.fn();
  await render(
    <WorkspaceContext value={workspace}>
      <NotificationSettingsDialog workspace={workspace} request={{}} onClose={onClose} />
    </WorkspaceContext>,
  );
  const save = page.getByRole('button', { name: 'Сохранить' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('Профиль занят.');
  await expect.element(save).toBeDisabled();
  await page.getByRole('button', { name: 'Повторить' }).click();

  await page.getByLabelText('anna@example.test').click();
  const quietEnd = page.getByLabelText('Окончание');
  await quietEnd.fill('22:00');
  await expect.element(save).toBeDisabled();
  await quietEnd.fill('07:00');
  await save.click();
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
  expect(setNotificationPreferences).toHaveBeenCalledWith({
    ...stored,
    accountIds: ['a'],
    quietEnd: '07:00',
  });
  end();
});
