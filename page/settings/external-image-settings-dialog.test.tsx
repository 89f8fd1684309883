/*
 * Runs the image policy dialog against a scripted bridge whose stored policy is replaced while the
 * dialog is open. The first save is refused, the reload link brings in the new policy, and a
 * second save based on it goes through and closes the dialog.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { type ExternalImagePreferences, IMAGE_POLICY_CHANGED } from '../../shared/mail/external-images.ts';
import { openSharedDocument, scriptedBridge } from '../testing/scripted-bridge.ts';
import { WorkspaceContext } from '../workspace/workspace.ts';
import ExternalImageSettingsDialog from './external-image-settings-dialog.tsx';

test('a picture policy changed elsewhere must be loaded before it can be replaced', async () => {
  let stored: ExternalImagePreferences = { mode: 'trusted', senders: ['a@example.test'], domains: [] };
  // Stands for a store with an optimistic check: a save is accepted only if its `base` is the very
  // object last handed out. Identity is enough here because the dialog sends back the object it
  // loaded.
  const setExternalImagePreferences = vi.fn(async (input) => {
    if (input.base !== stored) throw new Error(IMAGE_POLICY_CHANGED);
    return input;
  });
  const bridge = scriptedBridge([], {
    getExternalImagePreferences: async () => stored,
    setExternalImagePreferences,
  });
  const { workspace, end } = await openSharedDocument(bridge);
  const onClose = vi.fn();
  await render(
    <WorkspaceContext value={workspace}>
      <ExternalImageSettingsDialog workspace={workspace} request={{ accountId: 'a' }} onClose={onClose} />
    </WorkspaceContext>,
  );
  const senders = page.getByLabelText('Адреса отправителей');
  await expect.element(senders).toHaveValue('a@example.test');

  // The spread makes a new object, so the `base` held by the dialog no longer matches and the next
  // save throws.
  stored = { ...stored, senders: ['b@example.test'] };
  await page.getByRole('button', { name: 'Сохранить' }).click();
  await page.getByRole('button', { name: 'Загрузить сохранённую версию' }).click();
  await expect.element(senders).toHaveValue('b@example.test');
  await senders.click();
  // Goes to the end of the text and adds a line with spaces around the address and blank lines
  // after it. The expected call below has neither, which checks the clean-up of the lists.
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter} c@example.test {Enter}{Enter}');
  await page.getByRole('button', { name: 'Сохранить' }).click();
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
  expect(setExternalImagePreferences).toHaveBeenLastCalledWith({
    accountId: 'a',
    base: stored,
    mode: 'trusted',
    senders: ['b@example.test', 'c@example.test'],
    domains: [],
  });
  end();
});
