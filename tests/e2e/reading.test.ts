import { createServer } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { anna } from '../sample-mail/people.ts';
import { serveLocally } from '../serve-locally.ts';
import { type OpenProgram, openProgram } from './harness.ts';

let app: OpenProgram;
beforeAll(async () => {
  app = await openProgram();
});
afterAll(() => app.close());

/** A letter with everything that could tell its sender that it is being read. */
const curiousLetter = (address: string) => `From: Spy <spy@example.com>
To: ${anna.address}
Subject: =?utf-8?B?${Buffer.from('Любопытное письмо').toString('base64')}?=
Date: ${new Date().toUTCString()}
Message-ID: <curious@example.com>
MIME-Version: 1.0
Content-Type: text/html; charset=utf-8
Content-Transfer-Encoding: 8bit

<html background="${address}/1" style="background:url(${address}/2)"><head>
<base href="${address}/"><link rel="stylesheet" href="${address}/3"><link rel="prefetch" href="${address}/4">
<meta http-equiv="refresh" content="0;url=${address}/5">
<style>@import url("${address}/6"); @import "${address}/7";
@font-face { font-family: spy; src: url(${address}/8) }
body { font-family: spy; background: image-set(url(${address}/9) 1x); cursor: url(${address}/10), auto }
p::after { content: url(${address}/11) } li { list-style-image: url(${address}/12) }
</style></head><body background="${address}/13" onload="fetch('${address}/14')">
<p style="border-image:url(${address}/15) 1;mask:url(${address}/16#m)">Прочитано</p><ul><li>раз</li></ul>
<img src="${address}/17" srcset="${address}/18 2x"><img src="x" onerror="new Image().src='${address}/19'">
<script>fetch('${address}/20')</script><iframe src="${address}/21"></iframe><object data="${address}/22"></object>
<video poster="${address}/23" src="${address}/24" autoplay></video><svg><image href="${address}/25"/></svg>
<table background="${address}/26"><tr><td background="${address}/27">ячейка</td></tr></table>
<form action="${address}/30"><input name="password" autofocus><button>Войти</button></form>
<svg onload="fetch('${address}/31')"></svg><a href="javascript:fetch('${address}/32')">скидка</a>
<a href="${address}/28" ping="${address}/29">ссылка</a></body></html>`;

test('a letter reaches no address while it is read, and runs nothing', async () => {
  const reached: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    reached.push(request.url);
    response.end();
  });
  await using service = await serveLocally(server);
  const address = `http://127.0.0.1:${service.port}`;
  const refusals = new Set<string | undefined>();
  app.page.on('requestfailed', (request) => {
    if (request.url().startsWith(address)) refusals.add(request.failure()?.errorText);
  });
  const source = Buffer.from(curiousLetter(address).replaceAll('\n', '\r\n'));
  await app.imap.addMessages(anna.address, 'INBOX', [{ source }]);

  await app.page.getByRole('button', { name: 'Обновить почту' }).click();
  await app.page.getByRole('button', { name: /Любопытное письмо/ }).click();
  const { letter } = app;
  await letter.getByText('Прочитано').waitFor();
  // The test itself makes the last request: once it is refused, none from the letter is still pending.
  const last = `${address}/last`;
  const lastRefused = app.page.waitForEvent('requestfailed', (request) => request.url() === last);
  await letter.locator('body').evaluate((body, source) => {
    const image = body.ownerDocument.createElement('img');
    image.src = source;
    body.append(image);
  }, last);
  await lastRefused;
  await letter.getByText('ссылка').hover();
  expect(reached).toEqual([]);
  // The letter's own frame refuses the requests, although the window has no network either.
  expect([...refusals]).toEqual(['csp']);
  expect(await letter.locator('script, iframe, object, video, svg, link, meta[content^="0"]').count()).toBe(
    0,
  );
});

test('an attached PDF is shown with the fonts that it only names', async () => {
  await app.page.getByRole('button', { name: /Loan agreement/ }).click();
  await app.page.getByRole('button', { name: /^Просмотреть/ }).click();
  await app.page.getByRole('img', { name: 'Страница 1 из 2' }).waitFor();
  await app.page.keyboard.press('Escape');
});

test("keys pressed in a letter don't trigger the browser's own functions", async () => {
  await app.page
    .getByRole('button', { name: /Loan agreement/ })
    .first()
    .click();
  const isLeftToBrowser = (body: HTMLElement, code: string) =>
    body.dispatchEvent(
      new KeyboardEvent('keydown', { code, ctrlKey: true, bubbles: true, cancelable: true }),
    );
  const left = (code: string) => app.letter.locator('body').evaluate(isLeftToBrowser, code);
  // The keys for the browser's search and downloads are suppressed; copying is left to the browser.
  expect(await Promise.all(['KeyF', 'KeyJ', 'KeyC'].map(left))).toEqual([false, false, true]);
});
