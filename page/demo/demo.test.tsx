import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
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

async function openDemo(bridge?: DesktopBridge): Promise<void> {
  await page.viewport(1440, 900);
  if (bridge) window.velmora = bridge;
  const workspace = createWorkspace();
  onTestFinished(startWorkspace(workspace));
  await render(<MailWorkspace workspace={workspace} />);
  await button('Посмотреть демо интерфейса').click();
  await expect.element(page.getByText('7 писем')).toBeVisible();
}

test.each(['a plain browser', 'the program'])('the demo mailbox can be tried out in %s', async (where) => {
  const listMessages = vi.fn();
  const getState = async () => ({ ...initialStateSnapshot, version: '2.0.0' });
  await openDemo(where === 'the program' ? scriptedBridge([], { getState, listMessages }) : undefined);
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

test("the demo and the user's profile stay apart", async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const sync = {
    connected: true,
    email: 'anna@example.test',
    auto: { status: 'ready' },
  } as const;
  const getState = vi.fn(async () => ({ ...initialStateSnapshot, sync }));
  await openDemo(scriptedBridge([], { getState }));

  // An open settings dialog reads the profile every few seconds.
  await button('Личная почта под защитой').click();
  await expect.element(button('Готово')).toBeVisible();
  getState.mockClear();
  await vi.waitUntil(() => vi.getTimerCount() === 1);
  vi.advanceTimersByTime(5_000);
  await expect.poll(() => getState.mock.calls.length).toBe(1);
  await button('Готово').click();
  await expect.element(page.getByText('7 писем')).toBeVisible();

  await userEvent.keyboard('{Control>}f{/Control}');
  await userEvent.keyboard('набережной');
  await expect.element(page.getByText(/1 письмо/)).toBeVisible();
  await expect.element(button('Сохранить поиск')).not.toBeInTheDocument();
});
