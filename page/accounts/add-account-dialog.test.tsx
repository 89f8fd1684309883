import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { AddAccountInput } from '../../shared/accounts/operations.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { AddAccountDialog } from './add-account-dialog.tsx';

const button = (name: string) => page.getByRole('button', { name });
const field = (name: string) => page.getByLabelText(name, { exact: true });

async function openModal(bridge: object, offered: CloudMailCapabilities = { providers: [] }) {
  window.velmora = bridge as DesktopBridge;
  const onAdded = vi.fn(async () => {});
  const onClose = vi.fn();
  const dialog = (capabilities: CloudMailCapabilities) => (
    <AddAccountDialog
      capabilities={capabilities}
      onSyncSettings={undefined}
      onAdded={onAdded}
      onClose={onClose}
    />
  );
  const { rerender } = await render(dialog(offered));
  return { onAdded, onClose, offer: (changed: CloudMailCapabilities) => rerender(dialog(changed)) };
}

test('after a refusal the entered data is kept, and a double click tries only once', async () => {
  const attempts: AddAccountInput[] = [];
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const { onAdded } = await openModal({
    addAccount: (input: AddAccountInput) => answers[attempts.push(input) - 1]?.promise,
  });

  await button('Mail.ru').click();
  await expect.element(field('Почтовый адрес')).toHaveFocus();
  await field('Почтовый адрес').fill('anna@example.test');
  await field('Пароль приложения').fill('secret');
  await userEvent.keyboard('{Enter}{Enter}');
  await expect.element(button('Проверяем подключение…')).toBeDisabled();
  answers[0]?.reject(new Error('Почтовый сервер отклонил вход.'));

  await expect.element(page.getByRole('alert')).toHaveTextContent('Почтовый сервер отклонил вход.');
  await expect.element(field('Пароль приложения')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  answers[1]?.resolve();
  await expect.poll(() => onAdded.mock.calls.length).toBe(1);
  expect(attempts).toEqual([attempts[0], attempts[0]]);
  await expect.element(field('Пароль приложения')).toHaveValue('');
});

test('if sign-in through the browser is unavailable, the message names the alternative', async () => {
  await openModal({
    accountConnectMailOAuth: () => Promise.reject(new Error('Вход через Google пока недоступен.')),
  });
  await button('Gmail').click();
  await button('Войти через Google').click();
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(/^Вход через Google пока недоступен\. .*«Пароль приложения»\.$/);
  await button('Пароль приложения').click();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  await expect.element(field('Почтовый адрес')).toHaveFocus();
});

test('closing the dialog cancels a sign-in in the browser and says so', async () => {
  const signIn = Promise.withResolvers<void>();
  const { onClose } = await openModal({
    accountConnectMailOAuth: () => signIn.promise,
    accountCancelMailOAuth: async () => signIn.reject(new Error('Подключение почты отменено.')),
  });
  await button('Войти через Яндекс').click();
  await expect.element(button('Отменить вход')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Подключение почты отменено.');
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test("a sign-in for all devices can be cancelled while the service's options are loading again", async () => {
  const signIn = Promise.withResolvers<void>();
  const { offer } = await openModal(
    {
      connectCloudMailbox: () => signIn.promise,
      cancelCloudMailboxAuth: async () => signIn.reject(new Error('Подключение почты отменено.')),
    },
    { providers: ['yandex'] },
  );
  await button('Подключить на всех устройствах').click();
  await offer({ providers: [], discovery: 'pending' });
  await button('Отменить вход').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Подключение почты отменено.');
});

test('a password is sent only to the provider of the email address, even if another was selected', async () => {
  const asked: AddAccountInput[] = [];
  await openModal({ addAccount: async (input: AddAccountInput) => asked.push(input) });
  await button('Mail.ru').click();
  await field('Пароль приложения').fill('secret');
  await field('Почтовый адрес').fill('Anna@GMail.com');
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Gmail')).toHaveAttribute('aria-pressed', 'true');
  expect(asked).toEqual([]);
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => asked).toMatchObject([{ provider: 'gmail', password: 'secret' }]);
});

test('for an unknown domain, a password is sent only to a provider chosen by the user', async () => {
  const asked: AddAccountInput[] = [];
  await openModal({ addAccount: async (input: AddAccountInput) => asked.push(input) });
  await button('Пароль приложения').click();
  await field('Пароль приложения').fill('secret');
  await field('Почтовый адрес').fill('anna@studio.example');
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Другая почта')).toHaveAttribute('aria-pressed', 'true');
  await expect.element(field('IMAP-сервер')).toBeVisible();
  await field('Почтовый адрес').fill('anna@yandex.ru');
  await field('Название аккаунта').click();
  await expect.element(button('Яндекс')).toHaveAttribute('aria-pressed', 'true');
  expect(asked).toEqual([]);

  await field('Почтовый адрес').fill('anna@studio.example');
  await button('Яндекс').click();
  await field('Пароль приложения').fill('secret');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => asked).toMatchObject([{ provider: 'yandex', email: 'anna@studio.example' }]);
});

test('after choosing a provider, the address field has the focus', async () => {
  await openModal({});
  for (const provider of ['Mail.ru', 'Mail.ru', 'Другая почта']) {
    await button(provider).click();
    await userEvent.keyboard('a');
  }
  await expect.element(field('Почтовый адрес')).toHaveValue('aaa');
});

test('SMTP encryption follows the port, and the port follows the encryption until it is edited', async () => {
  await openModal({});
  await button('Другая почта').click();
  const port = field('Порт SMTP');
  const encryption = page.getByLabelText('Шифрование SMTP');
  await encryption.selectOptions('starttls');
  await expect.element(port).toHaveValue(587);
  await port.fill('465');
  await expect.element(encryption).toHaveValue('tls');
  await port.fill('2525');
  await encryption.selectOptions('starttls');
  await expect.element(port).toHaveValue(2525);
});
