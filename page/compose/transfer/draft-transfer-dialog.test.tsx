/*
 * Runs the draft transfer dialog in a browser against a scripted desktop bridge, once for each of
 * its modes. `openModal` builds a state with the wanted number of drafts, opens a workspace on it
 * and renders the dialog there. A test hands in the bridge calls it cares about, works the dialog
 * by keyboard and mouse, and then checks the calls received or the toast in the workspace.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { DraftImportItem } from '../../../shared/compose/operations.ts';
import { openSharedDocument, scriptedBridge, testAccount } from '../../testing/scripted-bridge.ts';
import { WorkspaceContext } from '../../workspace/workspace.ts';
import { initialStateSnapshot } from '../../workspace/workspace-state.ts';
import DraftTransferDialog from './draft-transfer-dialog.tsx';

const UPDATED = '2026-10-05T10:00:00.000Z';
const button = (name: string) => page.getByRole('button', { name, exact: true });
const phrase = page.getByLabelText('Фраза для файла');

/**
 * The count also decides which form a test meets first: with no drafts the dialog starts with the
 * import, otherwise with the export. `served` is spread last, so it can replace `getState` too.
 */
async function openModal(draftCount: number, served: Partial<DesktopBridge>) {
  // The ids are the indexes as text, so 258 drafts have the ids 0 to 257.
  const drafts = Array.from({ length: draftCount }, (_, index) => ({
    ...{ id: `${index}`, accountId: 'a', subject: `Черновик ${index}`, to: '', cc: '', bcc: '', text: '' },
    ...{ updatedAt: UPDATED, attachments: [] },
  }));
  const getState = async () => ({ ...initialStateSnapshot, accounts: [testAccount], drafts });
  const { workspace, end } = await openSharedDocument(scriptedBridge([], { getState, ...served }));
  const onClose = vi.fn();
  const { unmount } = await render(
    <WorkspaceContext value={workspace}>
      <DraftTransferDialog workspace={workspace} request={{}} onClose={onClose} />
    </WorkspaceContext>,
  );
  return { workspace, onClose, unmount, end };
}

test('the user decides about each draft of a file, and can change and repeat a refused import', async () => {
  const item = { accountEmail: 'anna@example.test', updatedAt: UPDATED, attachmentCount: 0 };
  const items: DraftImportItem[] = [
    { ...item, id: 'new', subject: 'Новый', status: 'new' },
    { ...item, id: 'both', subject: 'Общий', status: 'conflict', localSubject: '', localUpdatedAt: UPDATED },
    { ...item, id: 'alien', subject: 'Чужой', status: 'unavailable' },
  ];
  const discardDraftImport = vi.fn(async () => {});
  // Refuses the first call and accepts the later ones, so that the same review can be submitted
  // twice.
  const applyDraftImport = vi
    .fn<DesktopBridge['applyDraftImport']>()
    .mockRejectedValueOnce(new Error('Недостаточно места.'))
    .mockResolvedValue({ count: 2, replaced: 0, copies: 1 });
  const { workspace, onClose, unmount, end } = await openModal(0, {
    previewDraftImport: async () => ({ token: 't', items }),
    applyDraftImport,
    discardDraftImport,
  });

  await phrase.fill('двенадцать букв');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByLabelText('Действие для черновика Новый')).toHaveFocus();
  await expect.element(page.getByText('Сначала подключите этот почтовый аккаунт.')).toBeVisible();
  // No choice has been made yet; the button works because the `new` draft starts with `import`.
  await button('Импортировать').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Недостаточно места.');
  // Still possible after the refusal, since the review keeps its place and its earlier choice.
  await page.getByLabelText('Действие для черновика Общий').selectOptions('Сохранить отдельную копию');
  await button('Импортировать').click();
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
  // The last call is the second one. `both` comes after `new` because a fresh choice goes to the
  // end, and `alien` is absent because it never got a choice.
  expect(applyDraftImport.mock.lastCall?.[0].choices).toEqual([
    { id: 'new', action: 'import' },
    { id: 'both', action: 'copy' },
  ]);
  // One copy adds the second half of the text; with no copies it would end after the first number.
  expect(workspace.get().toast).toBe('Импортировано черновиков: 2, из них копий: 1');
  // `onClose` is a mock that removes nothing, so the test has to unmount the dialog itself before
  // the discard can be expected.
  await unmount();
  expect(discardDraftImport).toHaveBeenCalledWith('t');
  end();
});

test('with more drafts than a file can hold, the first are ticked and no others can be added', async () => {
  const exportDraftArchive = vi.fn(async () => true);
  // Two more than the limit of 256 that the test expects, so the last checkbox starts both
  // unticked and disabled.
  const { end } = await openModal(258, { exportDraftArchive });
  const last = page.getByRole('checkbox').last();
  await expect.element(page.getByText('Выбрано 256 из 258')).toBeVisible();
  await expect.element(last).toBeDisabled();
  // With nothing selected there is room again, and the last draft can be ticked. It alone is then
  // exported, under the id 257.
  await button('Снять выбор').click();
  await last.click();
  await phrase.fill('двенадцать букв');
  await userEvent.keyboard('{Enter}');
  await expect
    .poll(() => exportDraftArchive.mock.calls)
    .toEqual([[{ draftIds: ['257'], passphrase: 'двенадцать букв' }]]);
  end();
});

test('a draft that moved to all devices can be brought back to this computer', async () => {
  const entry = { id: 'moved', accountId: 'a', subject: 'Смета', updatedAt: UPDATED, attachmentCount: 2 };
  const restoreDraftRecovery = vi
    .fn<DesktopBridge['restoreDraftRecovery']>()
    .mockRejectedValueOnce(new Error('Подключите почтовый ящик.'))
    .mockResolvedValue(undefined);
  // A single entry is enough for the third mode to be offered; the dialog hides it while the list
  // is empty.
  const listDraftRecovery = async () => [entry];
  const { workspace, end } = await openModal(0, { listDraftRecovery, restoreDraftRecovery });
  await button('Локальные копии').click();
  await expect.element(page.getByText(/файлов 2/)).toBeVisible();
  await button('Восстановить').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Подключите почтовый ящик.');
  // The refused restore left the entry in the list, so the same button serves for the second
  // attempt.
  await button('Восстановить').click();
  await expect.poll(() => workspace.get().toast).toBe('Локальный черновик восстановлен');
  expect(restoreDraftRecovery).toHaveBeenLastCalledWith('moved');
  end();
});
