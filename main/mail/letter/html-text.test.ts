/*
 * Converts whole HTML letters and compares the complete text, so that spaces, line breaks, gaps,
 * list numbers and quote marks are checked together.
 */
import { expect, test } from 'vitest';
import { MAX_LETTER_TEXT } from '../access/mail-limits.ts';
import { htmlText } from './html-text.ts';

test('the text of an HTML letter follows its layout', async () => {
  // The list items lack closing tags, and the block with only `&nbsp;` must not add a second empty
  // line. The last link shows its address once, because its text is the same.
  const html = `<html><head><title>Заказ</title><style>p{}</style></head><body>
    <div>Здравствуйте,&nbsp;Анна!</div><div>&nbsp;</div>
    <p>Ваш <b>заказ</b> <a href="https://shop.com/5">№ 5</a>
      готов,<br>приходите.<script>alert(1)</script></p>
    <ul><li>Хлеб<li>Соль<ol start="3"><li>морская<li>простая</ol></ul>
    <table><tr><td>Итого</td><td>5 ₽</td></tr><tr><td>НДС</td><td>1 ₽</td></tr></table>
    <blockquote>Пишу вам<blockquote><p>Первое</p><p>Второе</p></blockquote>Конец</blockquote>
    <pre>if a:\n  b\n\nc</pre><a href="https://shop.com">https://shop.com</a></body></html>`;
  expect(await htmlText(html)).toBe(`Здравствуйте, Анна!

Ваш заказ № 5 [https://shop.com/5] готов,
приходите.

- Хлеб
- Соль
  3. морская
  4. простая

Итого 5 ₽
НДС 1 ₽

> Пишу вам
>
> > Первое
> >
> > Второе
>
> Конец

if a:
  b

c

https://shop.com`);
});

test('text in deeply nested quotes is cut at the maximum length', async () => {
  // Each line gets 1,800 characters of quote marks, so the full text would have about 540 million.
  const text = await htmlText('<blockquote>'.repeat(900) + 'x<br>'.repeat(300_000));
  expect(text).toHaveLength(MAX_LETTER_TEXT);
});
