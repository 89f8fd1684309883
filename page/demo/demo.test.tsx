import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createWorkspace } from '../app/create-workspace.ts';
import { MailWorkspace } from '../app/mail-workspace.tsx';
import { startWorkspace } from '../app/start-workspace.ts';
import { scriptedBridge } from '../testing/scripted-bridge.ts';
import { shownText } from '../testing/shown-letter.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const row = (subject: string) => button(new RegExp(subject));
const inbox = page
  .getByRole('navigation', { name: 'Почтовые папки' })
  .getByRole('button', { name: 'Входящие' });

test.each(['a plain browser', 'the program'])('the demo mailbox can be tried out in %s', async (where) => {
  await page.viewport(1440, 900);
  const listMessages = vi.fn();
  if (where === 'the program') {
    window.velmora = scriptedBridge([], {
      getState: async () => ({ ...initialStateSnapshot, version: '2.0.0' }),
      listMessages,
    });
  }
  const workspace = createWorkspace();
  onTestFinished(startWorkspace(workspace));
  await render(<MailWorkspace workspace={workspace} />);

  await button('Посмотреть демо интерфейса').click();
  await expect.element(page.getByText('7 писем')).toBeVisible();
  await expect.element(inbox).toHaveTextContent('2');
  await expect.element(button('Обновить почту')).toBeDisabled();
  await row('План выставки').click();
  await expect.poll(shownText).toContain('Северный зал — 24 работы');
  await expect.element(inbox).toHaveTextContent('1');
  await button('Ответить').click();
  await expect.element(page.getByText(/Отправка отключена в демо/)).toBeVisible();

  await userEvent.keyboard('=');
  await button('Архивировать выбранные письма').click();
  await expect.element(page.getByText('5 писем')).toBeVisible();
  await button('Отменить').click();
  await expect.element(page.getByText('7 писем')).toBeVisible();

  await userEvent.keyboard('{Control>}f{/Control}');
  await userEvent.keyboard('набережной');
  await expect.element(page.getByText(/1 письмо/)).toBeVisible();
  await row('Билеты в Казань').click();
  await button('В архив').click();

  await button('Выйти из демо').click();
  await button('Посмотреть демо интерфейса').click();
  await expect.element(page.getByText('6 писем')).toBeVisible();
  await expect.element(button('Отменить')).not.toBeInTheDocument();
  expect(listMessages).not.toHaveBeenCalled();
});
