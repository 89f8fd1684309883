/*
 * Opens the settings on the calendar tab and holds a Google sign-in pending, to check that a close
 * request first cancels the sign-in and that only the next one closes the dialog.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { GoogleCalendarState } from '../../shared/calendar/google-calendar.ts';
import { openSharedDocument, scriptedBridge } from '../testing/scripted-bridge.ts';
import { WorkspaceContext } from '../workspace/workspace.ts';
import SettingsDialog from './settings-dialog.tsx';

test('closing the settings during a Google sign-in first cancels the sign-in', async () => {
  const state: GoogleCalendarState = {
    status: 'disconnected',
    source: 'local',
    calendars: [],
    selectedIds: [],
  };
  // Stays pending until the cancel call resolves it, so the dialog remains in its working state
  // for as long as the test needs.
  const signIn = Promise.withResolvers<GoogleCalendarState>();
  const { workspace, end } = await openSharedDocument(
    scriptedBridge([], {
      getGoogleCalendarState: async () => state,
      connectGoogleCalendar: () => signIn.promise,
      // Ends the sign-in with the unchanged disconnected state, so the pending connect call
      // finishes normally instead of failing.
      cancelGoogleCalendarConnection: async () => signIn.resolve(state),
    }),
  );
  const onClose = vi.fn();
  await render(
    <WorkspaceContext value={workspace}>
      <SettingsDialog workspace={workspace} request={{ tab: 'calendars' }} onClose={onClose} />
    </WorkspaceContext>,
  );
  await page.getByRole('button', { name: 'Подключить Google Календарь' }).click();
  const done = page.getByRole('button', { name: 'Готово' });
  await expect.element(done).toBeDisabled();
  // The disabled button cannot be clicked, so Escape is the way to ask for closing here. The
  // button becoming enabled again shows that the work has ended, while `onClose` is still
  // uncalled.
  await userEvent.keyboard('{Escape}');
  await expect.element(done).toBeEnabled();
  expect(onClose).not.toHaveBeenCalled();
  await done.click();
  expect(onClose).toHaveBeenCalledOnce();
  end();
});
