import { expect, test, vi } from 'vitest';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { namedServers } from '../../tools/sandbox/mail-names.ts';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { isWholeCopy } from '../archive/whole-copy.ts';
import { annaAtHome, house } from '../sample-mail/people.ts';
import { refused, unreachable } from '../stand-ins/plays.ts';
import { testAccount } from '../test-account.ts';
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

test('a mailbox of all devices that its password opens again has all its letters at once, and what was done meanwhile', async () => {
  await using app = await openProgram({ account: false, messages: 1 });
  const { page, person, call, imap, smtp, letter } = app;
  const button = (name: string | RegExp) => page.getByRole('button', { name }).first();
  const list = page.getByLabel('Список писем');
  await call('syncAuth', { mode: 'login', ...syncAccount });
  await call('syncRunAuto');
  await call('setMailArchivePaused', false);
  const accountId = (await call('getState')).accounts.find(({ email }) => email === house.address)?.id ?? '';
  const isWhole = async () => {
    const copy = (await call('getMailArchiveStatus')).accounts.find((one) => one.accountId === accountId);
    return copy !== undefined && isWholeCopy(copy);
  };
  await vi.waitUntil(isWhole, { interval: 300 });

  await call('syncLogout');
  await person.click(button(house.address));
  await person.click(list.getByText('Кино во дворе'));
  await person.click(button('В архив'));
  await list.getByText('Кино во дворе').waitFor({ state: 'detached' });
  const login = { email: house.address, password: `parol-${house.address}` };
  await call('addAccount', { provider: 'custom', ...login, ...namedServers(imap, smtp) });
  const archived = async () => {
    const folder = { folder: 'Архив', exactFolder: true };
    const { messages } = await createMailService().listMessages(testAccount(login, imap), folder);
    return messages.map(({ subject }) => subject);
  };
  await expect.poll(archived).toEqual(['Кино во дворе']);

  await imap.stop();
  await person.click(button('Архив'));
  await person.click(list.getByText('Кино во дворе'));
  await letter.getByText('проектор').waitFor();
  await person.write(page.getByLabel('Поиск писем'), 'клумбу');
  await list.getByText('Re: Собрание в четверг').waitFor();
});
