import { expect, test } from 'vitest';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { annaAtHome, house } from '../sample-mail/people.ts';
import { refused, unreachable } from '../stand-ins/plays.ts';
import { openProgram } from './harness.ts';

test('a mailbox at Gmail that all devices have: written without a network, sent, refused, and let go', async () => {
  await using app = await openProgram({ account: false, messages: 1 });
  const { page, person, call } = app;
  await call('syncAuth', { mode: 'login', ...syncAccount });
  await call('syncRunAuto');
  const accountOf = async (email: string) =>
    (await call('getState')).accounts.find((account) => account.email === email)?.id ?? '';
  const subjects = async (email: string, folder: string) => {
    const query = { accountId: await accountOf(email), folder, cursor: {}, preferLive: true };
    return (await call('listMessages', query)).messages.map(({ subject }) => subject);
  };
  const button = (name: string | RegExp) => page.getByRole('button', { name }).first();
  const field = (name: string) => page.getByLabel(name, { exact: true });
  const list = page.getByLabel('Список писем');
  await person.click(button(annaAtHome.address));
  await list.getByText('Рисунок на выставку').waitFor();

  const restore = app.syncService.always('*', unreachable());
  await person.click(button(/^Написать/));
  await person.write(field('Кому'), house.address);
  await person.write(field('Тема'), 'Ключи');
  await person.write(field('Текст письма'), 'Оставила у консьержа');
  await page.getByText('Черновик сохранён').waitFor();
  restore();
  await person.click(button('Отправить'));
  await page.getByText('Письмо отправлено').waitFor();
  await expect.poll(() => subjects(house.address, 'INBOX')).toContain('Ключи');
  expect(await subjects(annaAtHome.address, 'Sent')).toContain('Ключи');
  expect((await call('getState')).drafts).toEqual([]);

  await person.click(list.getByText('Рисунок на выставку'));
  app.syncService.next(
    'POST /v1/mail-connections/{id}/mutations',
    refused(409, { error: 'GMAIL_API_FORBIDDEN' }),
  );
  await person.click(button('В архив'));
  await page.getByText('Gmail запретил изменение.').waitFor();
  await list.getByText('Рисунок на выставку').waitFor();

  await call('disconnectCloudMailbox', { accountId: await accountOf(annaAtHome.address) });
  await person.click(button('Настройки'));
  await person.click(button(`Удалить аккаунт ${annaAtHome.address}`));
  await person.click(page.getByRole('button', { name: 'Удалить', exact: true }));
  await expect.poll(() => accountOf(annaAtHome.address)).toBe('');
  expect([...app.syncService.malformed, ...app.google.malformed]).toEqual([]);
});
