/*
 * Tests the archive section together with its polling hook, using a fake bridge whose answers the
 * tests control. The first test is about order: a poll is left hanging while the user pauses the
 * download, and its late answer must not undo the pause. The second checks the texts and the
 * button label for a full disk, with and without a pause by the user.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { MailArchiveStatus } from '../../shared/archive/operations.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import { MailArchiveSection } from './mail-archive-section.tsx';
import { useMailArchiveStatus } from './mail-archive-status.ts';

/**
 * Free space is below the minimum here, yet `diskLow` is false: the section goes by the flag and
 * doesn't compare the two numbers. 512 * 1024 ** 2 bytes is what the full-disk text shows as 512
 * МБ.
 */
const STATUS: MailArchiveStatus = {
  enabled: true,
  running: false,
  paused: false,
  diskLow: false,
  totalBytes: null,
  freeBytes: 400 * 1024 ** 2,
  minFreeBytes: 512 * 1024 ** 2,
  accounts: [],
};

function Watched() {
  return <MailArchiveSection archive={useMailArchiveStatus(true)} accountCount={1} disabled={false} />;
}

test('the download can be paused, an outdated status is ignored, and a refusal is explained', async () => {
  let stored = STATUS;
  const late = Promise.withResolvers<MailArchiveStatus>();
  // The first poll is answered at once, the second hangs until `late` is resolved, and later ones
  // get `stored`, which the pause updates.
  const answers = [Promise.resolve(STATUS), late.promise];
  const asked = { status: 0 };
  window.velmora = {
    getMailArchiveStatus: () => answers[asked.status++] ?? Promise.resolve(stored),
    setMailArchivePaused: async (paused: boolean) => {
      if (!paused) throw new Error('Профиль не записан.');
      stored = { ...STATUS, paused };
      return stored;
    },
    retryMailArchive: async () => {},
  } as unknown as DesktopBridge;
  await render(<Watched />);

  // The second poll must already be on its way before the click, otherwise there would be no
  // outdated answer to ignore.
  await expect.poll(() => asked.status).toBe(2);
  await page.getByRole('button', { name: 'Приостановить загрузку' }).click();
  await expect.element(page.getByText('Загрузка на паузе')).toBeVisible();
  // This answer says `paused: false`. If it were applied, the button for updating the archive
  // would become enabled.
  late.resolve(STATUS);
  await expect.element(page.getByRole('button', { name: 'Обновить архив' })).toBeDisabled();
  await page.getByRole('button', { name: 'Возобновить загрузку' }).click();
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Не удалось изменить паузу загрузки. Профиль не записан.');
  // The refused action leaves the former status in place, so the pause is still shown next to the
  // error.
  await expect.element(page.getByText('Загрузка на паузе')).toBeVisible();
});

test.each([
  { paused: true, ends: 'Затем снимите паузу загрузки.', button: 'Снять ручную паузу' },
  { paused: false, ends: 'Загрузка возобновится автоматически.', button: 'Оставить на паузе' },
])('a full disk is explained (paused by the user: $paused)', async ({ paused, ends, button }) => {
  const status = { ...STATUS, paused, diskLow: true };
  window.velmora = {
    getMailArchiveStatus: async () => status,
    setMailArchivePaused: async () => status,
  } as unknown as DesktopBridge;
  await render(<Watched />);
  await expect.element(page.getByRole('alert')).toHaveTextContent(`не менее 512 МБ. ${ends}`);
  await expect.element(page.getByRole('button', { name: button })).toBeEnabled();
});
