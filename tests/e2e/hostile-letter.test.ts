import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { heavyLetter } from '../sample-mail/heavy-letters.ts';
import { openProgram } from './harness.ts';

test('a hostile letter is shown without a single request to the network', async () => {
  await using app = await openProgram();
  const requests: { url: string; failure: string | undefined }[] = [];
  app.page.on('requestfailed', (request) => {
    requests.push({ url: request.url(), failure: request.failure()?.errorText });
  });
  app.page.on('requestfinished', (request) => {
    requests.push({ url: request.url(), failure: undefined });
  });
  const source = await readFile(new URL('../letters/hostile.eml', import.meta.url));
  await app.imap.addMessages('anna@example.test', 'INBOX', [{ source }]);
  await app.page.getByRole('button', { name: 'Обновить' }).first().click();

  await app.page.getByText('Ваш счёт Войти Скидка').click();
  await app.letter.getByText('Скидка').waitFor();
  const hostile = () => requests.filter(({ url }) => url.includes('evil'));
  // The browser notes what the letter's styles asked for, and that it never asked.
  await expect.poll(() => hostile().length).toBeGreaterThan(0);
  // The program itself never stops asking for news, so a quiet network can't be waited for.
  await app.page.waitForTimeout(500);
  expect(hostile().filter(({ failure }) => failure !== 'csp')).toEqual([]);
});

test('a letter that a browser would draw for a minute holds nothing up, and its text is shown instead', async () => {
  await using app = await openProgram();
  const { page, letter } = app;
  await app.imap.addMessages('anna@example.test', 'INBOX', [{ source: heavyLetter('marks') }]);
  await page.getByRole('button', { name: 'Обновить почту' }).click();
  const heavy = page.getByRole('button', { name: /heavy marks/ });
  await heavy.click();
  await page.getByText('Оформление этого письма перегружает компьютер').waitFor();
  await letter.getByText('Скидка').waitFor();

  // The next letter doesn't wait for the process of this one.
  await page.getByRole('button', { name: 'Обычный текст' }).click();
  await page
    .getByRole('button', { name: /План выставки/ })
    .first()
    .click();
  await letter.getByText('Собрал всё по выставке').first().waitFor();
});
