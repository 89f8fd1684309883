/*
 * Drives the signature settings editor in a real browser through one long session: two new
 * templates, a refused save, a link, an unreadable picture and a save that succeeds. The steps
 * build on each other, and the typing relies on the editor putting the focus in the right field
 * each time.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { RevisedSignatureSettings } from '../../../shared/compose/signature.ts';
import { testAccount } from '../../testing/scripted-bridge.ts';
import { SignatureSettingsEditor } from './signature-settings-editor.tsx';

test('a new signature can be edited at once, and no account uses it until it is chosen', async () => {
  let saved: RevisedSignatureSettings | undefined;
  window.velmora = {
    async saveSignatureSettings(settings: RevisedSignatureSettings) {
      if (settings.templates.some(({ name }) => name === '')) throw new Error('Укажите название подписи.');
      return settings;
    },
  } as unknown as DesktopBridge;
  await render(
    <SignatureSettingsEditor
      settings={{ templates: [], accounts: {}, groups: {}, revision: '' }}
      account={testAccount}
      groups={[]}
      onSave={(settings) => {
        saved = settings;
      }}
      onCancel={() => {}}
    />,
  );
  const button = (name: string) => page.getByRole('button', { name });
  await button('Новая подпись').click();
  // The second click leaves the first template without a name. The name typed next goes to the
  // second one, whose form has just opened.
  await button('Новая подпись').click();
  await userEvent.keyboard('Личная');
  // The focus goes to the name that is missing.
  await button('Сохранить настройки подписей').click();
  await expect.element(page.getByLabelText('Название подписи')).toHaveFocus();
  await userEvent.keyboard('Рабочая');
  await page.getByLabelText('Шаблон подписи', { exact: true }).selectOptions('Личная');
  await button('Добавить ссылку').click();
  await userEvent.keyboard('Мой сайт');
  // At 60,000 bytes the file is too large to be taken unchanged, so it has to be decoded, and that
  // fails because it holds no PNG data.
  const damaged = new File(['x'.repeat(60_000)], 'photo.png', { type: 'image/png' });
  await page.getByLabelText('Фото или логотип').upload(damaged);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Не удалось уменьшить изображение.');
  await button('Сохранить настройки подписей').click();
  await expect.poll(() => saved?.templates.map(({ name }) => name)).toEqual(['Рабочая', 'Личная']);
  // The failed upload has added no image block after the link.
  expect(saved?.templates[1]?.blocks).toMatchObject([{ type: 'text' }, { type: 'link', text: 'Мой сайт' }]);
  expect(saved?.accounts).toEqual({});
});
