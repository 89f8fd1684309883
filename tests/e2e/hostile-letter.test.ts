import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { heavyPdf } from '../sample-mail/heavy-files.ts';
import { heavyLetter } from '../sample-mail/heavy-letters.ts';
import { type OpenProgram, openProgram } from './harness.ts';

test('a letter that a browser would draw for a minute holds nothing up, and its text is shown instead', async () => {
  await using app = await openProgram();
  const { page, letter } = app;
  await app.imap.addMessages('anna@example.test', 'INBOX', [{ source: heavyLetter('columns') }]);
  await page.getByRole('button', { name: 'Обновить почту' }).click();
  const heavy = page.getByRole('button', { name: /heavy columns/ });
  await heavy.click();
  await page.getByText('Оформление этого письма перегружает компьютер').waitFor();
  await letter.getByText('Строка 299').waitFor();

  // The next letter doesn't wait for the process of this one.
  await page.getByRole('button', { name: 'Обычный текст' }).click();
  await page
    .getByRole('button', { name: /План выставки/ })
    .first()
    .click();
  await letter.getByText('Собрал всё по выставке').first().waitFor();
});

test('PDF files that a browser would draw for minutes hold nothing up, and the next one is shown', async () => {
  await using app = await openProgram();
  const { page } = app;
  const plan = await readFile(new URL('../sample-mail/files/hall-plan.pdf', import.meta.url));
  const heavy = { curves: heavyPdf('curves'), path: heavyPdf('path'), shadings: heavyPdf('shadings') };
  const parts = Object.entries({ ...heavy, plan }).map(([name, content]) => {
    const head = `Content-Type: application/pdf; name=${name}.pdf\r\nContent-Transfer-Encoding: base64`;
    return `--b\r\n${head}\r\n\r\n${content.toString('base64').replace(/.{76}/g, '$&\r\n')}\r\n`;
  });
  const head = 'From: boris@example.test\r\nSubject: Drawings\r\nContent-Type: multipart/mixed; boundary=b';
  await app.imap.addMessages('anna@example.test', 'INBOX', [
    { source: `${head}\r\n\r\n${parts.join('')}--b--` },
  ]);
  await page.getByRole('button', { name: 'Обновить почту' }).click();
  await page.getByRole('button', { name: /Drawings/ }).click();

  for (const name of Object.keys(heavy)) {
    await page.getByRole('button', { name: `Просмотреть ${name}.pdf` }).click();
    await page.getByText('Страница 1 из 1').waitFor();
    // Wait until drawing has begun.
    await page.waitForTimeout(2_000);
    const longest = await page.evaluate(async () => {
      let longest = 0;
      for (let last = performance.now(), left = 60; left > 0; left -= 1) {
        await new Promise((resolve) => requestAnimationFrame(resolve));
        longest = Math.max(longest, performance.now() - last);
        last = performance.now();
      }
      return longest;
    });
    // Measured: 30 ms. When the window drew letters itself, it was blocked for minutes.
    expect(longest, name).toBeLessThan(2_000);
    await page.keyboard.press('Escape');
  }
  await page.getByRole('button', { name: 'Просмотреть plan.pdf' }).click();
  await page.getByRole('img', { name: 'Страница 1 из' }).waitFor();
  await page.keyboard.press('Escape');

  // The browser ends a process that takes too much memory. The program then stops waiting for it.
  await page.getByRole('button', { name: 'Просмотреть curves.pdf' }).click();
  await page.getByText('Страница 1 из 1').waitFor();
  // After any frame's process has ended, Playwright's page object no longer works.
  const window = await page.context().newCDPSession(page);
  process.kill(await newestRenderer(page), 'SIGKILL');
  await expect
    .poll(
      async () => {
        const expression = 'document.querySelector(".attachment-preview").innerText';
        return (await window.send('Runtime.evaluate', { expression })).result.value;
      },
      { timeout: 10_000 },
    )
    .toContain('Не удалось открыть PDF.');
});

/** Returns the process that draws the last opened PDF file. */
async function newestRenderer(page: OpenProgram['page']): Promise<number> {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo } = (await browser?.send('SystemInfo.getProcessInfo')) ?? { processInfo: [] };
  const renderers = processInfo.filter(({ type }) => type === 'renderer');
  const started = await Promise.all(renderers.map(async ({ id }) => ({ id, at: await startOf(id) })));
  return started.reduce((newest, one) => (one.at > newest.at ? one : newest)).id;
}

/** Returns the start time in ticks since boot. Process ids are reused, so they don't show the order. */
async function startOf(processId: number): Promise<number> {
  return Number((await readFile(`/proc/${processId}/stat`, 'utf8')).split(' ')[21]);
}
