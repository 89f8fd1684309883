import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { RevisedSignatureSettings } from '../../../shared/compose/signature.ts';
import { testAccount } from '../../app/scripted-bridge.ts';
import { SignatureSettingsEditor } from './signature-settings-editor.tsx';

test('the first signature is that of the account at once, a second one only when it is chosen', async () => {
  let saved: RevisedSignatureSettings | undefined;
  window.velmora = {
    saveSignatureSettings: async (settings: RevisedSignatureSettings) => settings,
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
  await button('Новая подпись').click();
  await button('Сохранить настройки подписей').click();
  await expect.poll(() => saved?.templates.length).toBe(2);
  expect(saved?.accounts[testAccount.id]?.templateId).toBe(saved?.templates[0]?.id);
});
