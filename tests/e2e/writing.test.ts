/*
 * Drives the whole mail program as a person would, by keys, clicks and file dialogs, and checks
 * what comes out at the other end: the letters in `smtp.received`, parsed again from their source,
 * and the drafts in the program's state. Each test opens a program of its own, so letters are
 * counted afresh. Within a test the steps build on each other: a letter must have been sent before
 * it can be answered or forwarded. Waits for visible elements stand between the steps, because the
 * program reacts to input in its own time.
 */
import { fileURLToPath } from 'node:url';
import { simpleParser } from 'mailparser';
import { expect, test } from 'vitest';
import { startFileDialogs } from '../desktop/file-dialog.ts';
import { type OpenProgram, openProgram } from './harness.ts';

/** Types into one field after the other. */
const fieldTyping =
  ({ press, type }: OpenProgram['person']) =>
  async (...texts: string[]) => {
    // The focus must already be in the first field, since Tab is pressed only between two texts.
    // Two texts mean one Tab, and the focus stays in the last field.
    for (const [index, text] of texts.entries()) {
      if (index > 0) await press('Tab');
      await type(text);
    }
  };
/**
 * Resolved against this module, so the result doesn't depend on the directory that the tests are
 * started in.
 */
const sampleFile = (name: string) => fileURLToPath(new URL(`../sample-mail/files/${name}`, import.meta.url));

test('a letter is written over two sittings, arrives as it was written, and is answered and forwarded', async () => {
  // `await using` closes the program even when an expectation fails. The dialogs are declared
  // later and therefore end first, while the program they serve still exists.
  await using app = await openProgram();
  using dialogs = await startFileDialogs(app.env);
  const { page, person, smtp } = app;
  const field = (label: string) => page.getByLabel(label, { exact: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const typeFields = fieldTyping(person);
  // The dialog disappears once the letter is sent. Without that wait, `at(-1)` could still be the
  // letter before.
  async function send() {
    await person.click(button('Отправить'));
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    return simpleParser(smtp.received.at(-1)?.source ?? '');
  }

  // Addresses that the account has written to are suggested.
  const [anna] = (await app.call('getState')).accounts;
  // Sent past the composer, just to make both addresses known. `smtp.received` is thus no longer
  // empty when the composer opens, and `send` reads the last letter instead of a fixed index.
  const known = { to: 'studio@example.test, dina@muzey.example', subject: 'Проверка', text: 'Привет' };
  await app.call('sendMessage', { ...known, accountId: anna?.id ?? '' });
  await person.click(page.getByRole('button', { name: /^Написать/ }));
  await page.getByRole('dialog').waitFor();
  // No field is clicked first: a new letter starts with the focus in its recipients. The arrow key
  // has to wait for the suggestion, or there would be no list to move in.
  await person.type('stu');
  await page.getByRole('option', { name: 'studio@example.test', exact: true }).waitFor();
  await person.press('ArrowDown');
  await person.press('Enter');
  // The comma ends the first address, so `di` is looked up as a new one. This suggestion is taken
  // with the mouse, the one before with the keyboard.
  await person.type(', di');
  await person.click(page.getByRole('option', { name: 'dina@muzey.example' }));
  await person.write(field('Тема'), 'План выставки');

  await person.click(button('Настроить подписи'));
  await person.click(button('Новая подпись'));
  await person.write(field('Название подписи'), 'Рабочая');
  // The placeholders are filled per account: `{{title}}` takes the value typed into «Должность»
  // below, which gives «Анна Белова, куратор».
  await person.write(field('Текст подписи'), '{{displayName}}, {{title}}');
  await field('Фото или логотип').setInputFiles(sampleFile('poster.png'));
  await person.write(field('Описание изображения'), 'Афиша');
  await person.choose(page.getByLabel('Подпись по умолчанию для аккаунта'), 'Рабочая');
  await person.write(field('Должность'), 'куратор');
  await person.click(button('Сохранить настройки подписей'));
  await page.getByRole('region', { name: 'Подпись письма' }).getByText('Анна Белова, куратор').waitFor();

  await person.click(field('Текст письма'));
  // A slash at the start of a line opens the block commands and Enter takes the one found. The
  // text typed next lands in the new block, so «Монтаж» becomes the heading that is looked for
  // after the letter has arrived.
  await person.type('Добрый день!\n/заголовок 2');
  await person.press('Enter');
  await person.type('Монтаж\n/задач');
  await person.press('Enter');
  await person.type('Проверить свет\n/таблица');
  await person.press('Enter');
  // Tab walks through the table row by row: «Зал» and «День» fill the first row, and «12 марта»
  // ends up in row 2, column 2.
  await typeFields('Зал', 'День', 'Северный', '12 марта');
  await person.click(button('Добавить блок'));
  await person.click(page.getByRole('option', { name: 'Ссылка', exact: true }));
  await typeFields('План залов', 'https://muzey.example/plan');
  // Must be set before the click, which opens the dialog that answers with these files.
  dialogs.chosen = [sampleFile('hall-plan.pdf'), sampleFile('estimate.xlsx')];
  await person.click(button('Прикрепить файлы'));
  // The second file is the last to be listed; waiting for it keeps the composer from being closed
  // while files are still being added.
  await button('Убрать estimate.xlsx').waitFor();

  // Escape closes the composer and the letter stays behind as a draft. The last table cell is
  // checked after reopening because it shows that the blocks survived, not just their text.
  await person.press('Escape');
  await person.click(page.getByRole('button', { name: /^Черновики/ }));
  await person.click(page.locator('.draft-row'));
  await expect.poll(() => field('Строка 2, столбец 2').inputValue()).toBe('12 марта');
  const letter = await send();
  expect(letter.text).toContain(
    'Добрый день!\n\nМонтаж\n\n[ ] Проверить свет\n\nЗал | День\nСеверный | 12 марта\n\nПлан залов — https://muzey.example/plan',
  );
  expect(letter.text).toContain('Анна Белова, куратор');
  // Related parts are pictures that the letter itself shows, here the one in the signature. What
  // remains are the files attached by hand.
  const files = letter.attachments.filter(({ related }) => !related);
  expect(files.map(({ filename, contentType }) => [filename, contentType])).toEqual([
    ['hall-plan.pdf', 'application/pdf'],
    ['estimate.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ]);
  expect((await app.call('getState')).drafts).toEqual([]);

  await person.click(button('studio@example.test'));
  await person.click(page.getByText('План выставки').first());
  await app.letter.getByRole('heading', { name: 'Монтаж' }).waitFor();
  await app.letter.getByRole('cell', { name: '12 марта' }).waitFor();
  await app.letter.getByRole('img', { name: 'Афиша' }).waitFor();

  // Scroll first: a click during scrolling could still hit the letter, which another process draws.
  await button('Ответить').scrollIntoViewIfNeeded();
  await person.click(button('Ответить'));
  await expect.poll(() => field('Кому').inputValue()).toBe('anna@example.test');
  const answer = await send();
  // The answered letter refers to no earlier one, so `references` holds a single id, which the
  // parser returns as a plain string.
  expect([answer.subject, answer.inReplyTo, answer.references]).toEqual([
    'Re: План выставки',
    letter.messageId,
    letter.messageId,
  ]);
  await person.click(button('Переслать'));
  // All files are ticked. Some are attached by hand, the last one goes along when the letter is sent.
  const estimate = page.getByRole('checkbox', { name: 'estimate.xlsx' });
  // Unticks this file, so that the button below attaches the others without it. The second click
  // ticks it again and leaves it to be added on sending.
  await person.click(estimate);
  await button('Прикрепить выбранные').press('Enter');
  await button('Убрать hall-plan.pdf').waitFor();
  // A second Enter must neither send the letter nor open the element above.
  await person.press('Enter');
  await person.click(estimate);
  await person.write(field('Кому'), 'anna@example.test');
  const forwarded = await send();
  // Related parts are not filtered out here, so the signature's picture is listed too. The plan
  // must appear once, although it was both ticked and attached by hand.
  expect(forwarded.attachments.map(({ filename }) => filename)).toEqual([
    'signature-1.png',
    'hall-plan.pdf',
    'estimate.xlsx',
  ]);
});

test('the keyboard alone writes a letter, sends it and answers one', async () => {
  await using app = await openProgram();
  const { page, person, smtp } = app;
  const typeFields = fieldTyping(person);
  const closed = () => page.getByRole('dialog').waitFor({ state: 'detached' });
  // Letters are counted from the start of this test: 0 is the new letter, 1 the answer.
  const textOf = async (index: number) => (await simpleParser(smtp.received[index]?.source ?? '')).text;

  await page.getByRole('button', { name: /^Написать/ }).press('Enter');
  await page.getByRole('dialog').waitFor();
  await typeFields('studio@example.test', 'Монтаж', 'Осталось:\n/список\nсвет\nАнна');
  // From the start of the text, Shift+Tab leads back to the button that sends, and Enter presses
  // it.
  await person.press('Control+Home');
  await person.press('Shift+Tab');
  await person.press('Enter');
  await closed();
  expect(await textOf(0)).toBe('Осталось:\n\n- свет\n\nАнна');

  await person.click(page.getByText('План выставки').first());
  const reply = page.getByRole('button', { name: 'Ответить', exact: true });
  // The button is enabled once the whole letter is loaded.
  await expect.poll(() => reply.isEnabled()).toBe(true);
  await reply.press('Enter');
  await page.getByRole('dialog').waitFor();
  // An answer opens with the focus in its text, above the quotation, so no Tab is needed.
  await person.type('Спасибо!');
  await person.press('Shift+Tab');
  await person.press('Enter');
  await closed();
  // A dot doesn't match a line break, so the writer's name and the colon must share one line,
  // directly above the quoted text.
  expect(await textOf(1)).toMatch(/^Спасибо!\n\n.+ Глеб Санин .+:\n> /);
});

test('a refused letter stays in the composer, and one that may have arrived is not sent again unasked', async () => {
  await using app = await openProgram();
  const { page, person, smtp } = app;
  const send = page.getByRole('button', { name: 'Отправить', exact: true });
  await person.click(page.getByRole('button', { name: /^Написать/ }));
  await person.write(page.getByLabel('Кому', { exact: true }), 'studio@example.test');
  await person.write(page.getByLabel('Текст письма'), 'Важные слова');

  // A refused letter is not counted in `smtp.received`. The draft is polled for, because it may be
  // saved later than the message appears.
  smtp.onMessage = 'refuse';
  await person.click(send);
  await page.getByText('Сервер отклонил письмо.').waitFor();
  await expect.poll(async () => (await app.call('getState')).drafts.length).toBe(1);
  // The server takes the letter but the program gets no answer. This is the one letter counted at
  // the end.
  smtp.onMessage = 'drop';
  await person.click(send);
  await page.getByText('Письмо могло быть принято.').waitFor();
  smtp.onMessage = 'accept';
  // The server would accept now, yet the program asks first. Declining must leave the count at 1
  // and the draft in place.
  await person.click(send);
  await page.getByText('Письмо могло быть уже отправлено.').waitFor();
  await person.click(page.getByRole('button', { name: 'Отмена', exact: true }));
  expect(smtp.received).toHaveLength(1);
  expect((await app.call('getState')).drafts).toMatchObject([{ text: 'Важные слова' }]);
});
