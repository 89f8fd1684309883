/*
 * Renders the backup and offline dialogs in a browser and drives them mostly by keyboard. Both
 * tests put a fake bridge on `window.velmora` before rendering, because the dialogs look it up
 * there when they load or submit. The backup test holds the bridge's answers back, so it can look
 * at the dialog while an export is still running.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import type { Workspace } from '../workspace/workspace.ts';
import MailBackupDialog from './mail-backup-dialog.tsx';
import OfflineMailDialog from './offline-mail-dialog.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });
/**
 * Has 15 characters. It must be at least `PASSPHRASE_MIN` long, or the dialog would ignore Enter
 * even with equal phrases.
 */
const PHRASE = 'двенадцать букв';

test("a backup asks for the passphrase twice, and its dialog can't be closed while it runs", async () => {
  // One held answer per export. The mock records a call before running its body, so the first call
  // sees a length of 1 and takes `answers[0]`, the second takes `answers[1]`.
  const answers = [Promise.withResolvers<object | null>(), Promise.withResolvers<object | null>()];
  const exportMailBackup = vi.fn(() => answers[exportMailBackup.mock.calls.length - 1]?.promise);
  window.velmora = { exportMailBackup } as unknown as DesktopBridge;
  const showToast = vi.fn();
  const onClose = vi.fn();
  const messages: MessageRef[] = [{ accountId: 'a', folder: 'INBOX', uid: 7 }];
  await render(
    <MailBackupDialog
      workspace={{ showToast } as unknown as Workspace}
      request={{ messages }}
      onClose={onClose}
    />,
  );

  await field('Фраза для файла').fill(PHRASE);
  await field('Повторите фразу').fill('другое');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Фразы не совпадают.');
  // This Enter must do nothing, as the phrases differ. The check below for exactly one export call
  // would catch it if it got through.
  await userEvent.keyboard('{Enter}');
  await field('Повторите фразу').fill(PHRASE);
  await userEvent.keyboard('{Enter}{Escape}');
  expect(exportMailBackup.mock.calls).toEqual([[{ messages, passphrase: PHRASE }]]);
  expect(onClose).not.toHaveBeenCalled();
  // Null means that no file was chosen: the dialog stays open, but both phrases are emptied and
  // have to be typed again for the second attempt.
  answers[0]?.resolve(null);
  await expect.element(field('Фраза для файла')).toHaveValue('');

  await field('Фраза для файла').fill(PHRASE);
  await field('Повторите фразу').fill(PHRASE);
  await userEvent.keyboard('{Enter}');
  answers[1]?.resolve({ count: 1, bytes: 900 });
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
  expect(showToast).toHaveBeenCalledWith('Зашифрованная копия сохранена. Писем: 1');
});

test('letters saved for offline reading can be read by keyboard', async () => {
  const letter = { accountId: 'a', folder: 'INBOX', date: '', preview: '', cachedAt: '' };
  const from = { name: '', address: 'dina@example.test' };
  window.velmora = {
    listOfflineMessages: async () => [
      { ...letter, uid: 1, subject: 'Смета', from, text: 'Свет и страховка', truncated: false },
      { ...letter, uid: 2, subject: '', from, text: '', truncated: true },
    ],
  } as unknown as DesktopBridge;
  await render(<OfflineMailDialog workspace={{} as Workspace} request={{}} onClose={() => {}} />);
  await expect.element(button('Смета dina@example.test')).toHaveFocus();
  // The second letter has neither text nor a complete body, so both fallback paragraphs appear.
  // The expected string has no space between them because text content joins paragraphs directly.
  await userEvent.keyboard('{ArrowDown}{Enter}');
  const text = page.getByRole('article');
  await expect
    .element(text)
    .toHaveTextContent('В письме нет текста.Полный текст длинного письма доступен при подключении.');
  await userEvent.keyboard('{ArrowUp}{Enter}');
  await expect.element(text).toHaveTextContent('Свет и страховка');
});
