import { fileURLToPath } from 'node:url';
import { simpleParser } from 'mailparser';
import type { Keyboard } from 'playwright';
import { expect, test } from 'vitest';
import { startFileDialogs } from '../file-dialog.ts';
import { openProgram } from './harness.ts';

/** Types into one field after the other. */
const fieldTyping =
  (keyboard: Keyboard) =>
  async (...texts: string[]) => {
    for (const [index, text] of texts.entries()) {
      if (index > 0) await keyboard.press('Tab');
      await keyboard.type(text);
    }
  };
const sampleFile = (name: string) => fileURLToPath(new URL(`../sample-mail/files/${name}`, import.meta.url));

test('a letter is written over two sittings, arrives as it was written, and is answered and forwarded', async () => {
  await using app = await openProgram();
  using dialogs = await startFileDialogs(app.env);
  const { page, smtp } = app;
  const { keyboard } = page;
  const field = (label: string) => page.getByLabel(label, { exact: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const typeFields = fieldTyping(keyboard);
  async function send() {
    await button('Отправить').click();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    return simpleParser(smtp.received.at(-1)?.source ?? '');
  }

  // Whom the account has written to is suggested.
  const [anna] = (await app.call('getState')).accounts;
  const known = { to: 'studio@example.test, dina@muzey.example', subject: 'Проверка', text: 'Привет' };
  await app.call('sendMessage', { ...known, accountId: anna?.id ?? '' });
  await page.getByRole('button', { name: /^Написать/ }).click();
  await field('Кому').click();
  await keyboard.type('stu');
  await page.getByRole('option', { name: 'studio@example.test', exact: true }).waitFor();
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await keyboard.type(', di');
  await page.getByRole('option', { name: 'dina@muzey.example' }).click();
  await field('Тема').fill('План выставки');

  await button('Настроить подписи').click();
  await button('Новая подпись').click();
  await field('Название подписи').fill('Рабочая');
  await field('Текст подписи').fill('{{displayName}}, {{title}}');
  await field('Фото или логотип').setInputFiles(sampleFile('poster.png'));
  await field('Описание изображения').fill('Афиша');
  await page.getByLabel('Подпись по умолчанию для аккаунта').selectOption({ label: 'Рабочая' });
  await field('Должность').fill('куратор');
  await button('Сохранить настройки подписей').click();
  await page.getByRole('region', { name: 'Подпись письма' }).getByText('Анна Белова, куратор').waitFor();

  await field('Текст письма').click();
  await keyboard.type('Добрый день!\n/заголовок 2');
  await keyboard.press('Enter');
  await keyboard.type('Монтаж\n/задач');
  await keyboard.press('Enter');
  await keyboard.type('Проверить свет\n/таблица');
  await keyboard.press('Enter');
  await typeFields('Зал', 'День', 'Северный', '12 марта');
  await button('Добавить блок').click();
  await page.getByRole('option', { name: 'Ссылка', exact: true }).click();
  await typeFields('План залов', 'https://muzey.example/plan');
  dialogs.chosen = [sampleFile('hall-plan.pdf'), sampleFile('estimate.xlsx')];
  await button('Прикрепить файлы').click();
  await button('Убрать estimate.xlsx').waitFor();

  await keyboard.press('Escape');
  await page.getByRole('button', { name: /^Черновики/ }).click();
  await page.locator('.draft-row').click();
  await expect.poll(() => field('Строка 2, столбец 2').inputValue()).toBe('12 марта');
  const letter = await send();
  expect(letter.text).toContain(
    'Добрый день!\n\nМонтаж\n\n[ ] Проверить свет\n\nЗал | День\nСеверный | 12 марта\n\nПлан залов — https://muzey.example/plan',
  );
  expect(letter.text).toContain('Анна Белова, куратор');
  const files = letter.attachments.filter(({ related }) => !related);
  expect(files.map(({ filename, contentType }) => [filename, contentType])).toEqual([
    ['hall-plan.pdf', 'application/pdf'],
    ['estimate.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ]);
  expect((await app.call('getState')).drafts).toEqual([]);

  await button('studio@example.test').click();
  await page.getByText('План выставки').first().click();
  await app.letter.getByRole('heading', { name: 'Монтаж' }).waitFor();
  await app.letter.getByRole('cell', { name: '12 марта' }).waitFor();
  await app.letter.getByRole('img', { name: 'Афиша' }).waitFor();

  // A click in the moment of scrolling would still meet the letter, which another process draws.
  await button('Ответить').scrollIntoViewIfNeeded();
  await button('Ответить').click();
  await expect.poll(() => field('Кому').inputValue()).toBe('anna@example.test');
  const answer = await send();
  expect([answer.subject, answer.inReplyTo, answer.references]).toEqual([
    'Re: План выставки',
    letter.messageId,
    letter.messageId,
  ]);
  await button('Переслать').click();
  await page.getByRole('checkbox', { name: /^hall-plan.pdf/ }).check();
  await button('Прикрепить выбранные').press('Enter');
  await button('Убрать hall-plan.pdf').waitFor();
  // A second Enter must not send the letter.
  await page.getByRole('checkbox', { name: /^estimate.xlsx/, disabled: false }).waitFor();
  await expect.poll(() => page.locator(':focus').getAttribute('type')).toBe('checkbox');
  await field('Кому').fill('anna@example.test');
  const forwarded = await send();
  expect(forwarded.attachments.map(({ filename }) => filename)).toEqual(['hall-plan.pdf']);
});

test('the keyboard alone writes a letter, sends it and answers one', async () => {
  await using app = await openProgram();
  const { page, smtp } = app;
  const { keyboard } = page;
  const typeFields = fieldTyping(keyboard);
  const closed = () => page.getByRole('dialog').waitFor({ state: 'detached' });
  const textOf = async (index: number) => (await simpleParser(smtp.received[index]?.source ?? '')).text;

  await page.getByRole('button', { name: /^Написать/ }).press('Enter');
  await page.getByRole('dialog').waitFor();
  // From the sender over the recipient, the copies and the subject to the text.
  await typeFields('', 'studio@example.test', '', 'Монтаж', 'Осталось:\n/список\nсвет\nАнна');
  await keyboard.press('Control+Home');
  await keyboard.press('Shift+Tab');
  await keyboard.press('Enter');
  await closed();
  expect(await textOf(0)).toBe('Осталось:\n\n- свет\n\nАнна');

  await page.getByText('План выставки').first().click();
  const reply = page.getByRole('button', { name: 'Ответить', exact: true });
  // It can be pressed once the whole letter is there.
  await expect.poll(() => reply.isEnabled()).toBe(true);
  await reply.press('Enter');
  await page.getByRole('dialog').waitFor();
  await typeFields('', '', '', '', 'Спасибо!');
  await keyboard.press('Shift+Tab');
  await keyboard.press('Enter');
  await closed();
  expect(await textOf(1)).toMatch(/^Спасибо!\n\n.+ Глеб Санин .+:\n> /);
});

test('a refused letter stays in the composer, and one that may have arrived is not sent again unasked', async () => {
  await using app = await openProgram();
  const { page, smtp } = app;
  const send = page.getByRole('button', { name: 'Отправить', exact: true });
  await page.getByRole('button', { name: /^Написать/ }).click();
  await page.getByLabel('Кому', { exact: true }).fill('studio@example.test');
  await page.getByLabel('Текст письма').fill('Важные слова');

  smtp.onMessage = 'refuse';
  await send.click();
  await page.getByText('Сервер отклонил письмо.').waitFor();
  await expect.poll(async () => (await app.call('getState')).drafts.length).toBe(1);
  smtp.onMessage = 'drop';
  await send.click();
  await page.getByText('Письмо могло быть принято.').waitFor();
  smtp.onMessage = 'accept';
  await send.click();
  await page.getByText('Письмо могло быть уже отправлено.').waitFor();
  await page.getByRole('button', { name: 'Отмена', exact: true }).click();
  expect(smtp.received).toHaveLength(1);
  expect((await app.call('getState')).drafts).toMatchObject([{ text: 'Важные слова' }]);
});
