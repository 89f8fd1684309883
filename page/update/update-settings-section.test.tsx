import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { UpdateOffer, UpdateStatus } from '../../shared/update/operations.ts';
import { UpdateSettingsSection } from './update-settings-section.tsx';

const STATUS: UpdateStatus = { version: '1.0.0', enabled: true };

function serve(operations: Partial<DesktopBridge>) {
  window.velmora = { getUpdateStatus: async () => STATUS, ...operations } as DesktopBridge;
  return render(<UpdateSettingsSection disabled={false} />);
}
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a newer version is offered and installed; after a failure it can be installed again', async () => {
  const answers: (UpdateOffer | null)[] = [null, { version: '1.2.0', notes: '' }];
  const installations = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const installed: string[] = [];
  await serve({
    checkForUpdate: async () => answers.shift() ?? null,
    installUpdate: (version) => {
      installed.push(version);
      return installations[installed.length - 1]?.promise ?? Promise.reject();
    },
  });
  await button('Проверить обновления').click();
  await expect.element(page.getByText('Установлена актуальная версия.')).toBeVisible();
  await button('Проверить обновления').click();
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent('Доступна версия 1.2.0. Для установки клиент закроется.');

  await button('Установить 1.2.0').click();
  await expect.element(button('Загружаем и проверяем подпись…')).toBeDisabled();
  await expect.element(button('Проверить обновления')).toBeDisabled();
  installations[0]?.reject(new Error('Размер установщика не совпадает с объявленным.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Размер установщика');

  await button('Установить 1.2.0').click();
  installations[1]?.resolve();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  // The program is about to quit.
  await expect.element(button('Загружаем и проверяем подпись…')).toBeDisabled();
  expect(installed).toEqual(['1.2.0', '1.2.0']);
});

test.each([
  { build: 'without updates', status: {}, shown: '' },
  {
    build: 'with a broken configuration',
    status: { error: 'Не указан адрес обновлений.' },
    shown: 'Обновления приложенияНе указан адрес обновлений.',
  },
])('a build $build shows no update button', async ({ status, shown }) => {
  const getUpdateStatus = vi.fn(async () => ({ ...STATUS, enabled: false, ...status }));
  const { container } = await serve({ getUpdateStatus });
  await getUpdateStatus.mock.results[0]?.value;
  await new Promise(requestAnimationFrame);
  expect(container.textContent).toBe(shown);
  expect(container.querySelector('button')).toBeNull();
});
