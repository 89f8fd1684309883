import { expect, test } from 'vitest';
import { type ComposeBlock, normalizeComposeDocument } from './compose-document.ts';
import { composeDocumentHtml } from './compose-html.ts';
import { composeDocumentText } from './compose-text.ts';

const MALFORMED = 'Некорректные блоки письма.';
const TOO_MUCH = 'Слишком много текста в блоках письма.';
const paragraph = (text: string) => ({ type: 'paragraph', text });
const half = 'я'.repeat(250_001);

test.each<[string, unknown, string]>([
  ['null instead of a document', null, MALFORMED],
  ['201 blocks', { blocks: Array(201).fill({ type: 'divider' }) }, MALFORMED],
  ['an unknown type', { blocks: [{ type: 'script', text: '' }] }, MALFORMED],
  ['a NUL in a text', { blocks: [paragraph('a\0')] }, MALFORMED],
  ['one column', { blocks: [{ type: 'columns', items: ['a'] }] }, MALFORMED],
  ['uneven rows', { blocks: [{ type: 'table', rows: [['a'], ['b', 'c']] }] }, MALFORMED],
  ['a tick as text', { blocks: [{ type: 'checklist', items: [{ text: '', checked: 'true' }] }] }, MALFORMED],
  ['a long address', { blocks: [{ type: 'link', text: '', url: 'x'.repeat(4097) }] }, MALFORMED],
  ['one text over the limit', { blocks: [paragraph(half + half)] }, MALFORMED],
  ['all texts over the limit', { blocks: [paragraph(half), paragraph(half)] }, TOO_MUCH],
])('a document with %s is refused', (_, document, message) => {
  expect(() => normalizeComposeDocument(document)).toThrow(message);
});

test('a letter with blocks becomes readable text and HTML, with its texts escaped', () => {
  const document = normalizeComposeDocument({
    tracker: 1,
    blocks: [
      { type: 'heading2', text: '<script>alert(1)</script>', onclick: 'x' },
      { type: 'quote', text: 'раз\nдва' },
      {
        type: 'checklist',
        items: [
          { text: 'Билеты', checked: true },
          { text: '"Виза"', checked: false },
        ],
      },
      {
        type: 'table',
        rows: [
          ['Город', 'Дни'],
          ['Тверь', '2'],
        ],
      },
      { type: 'link', text: 'Карта', url: ' HTTPS://Example.COM ' },
      { type: 'details', title: 'Итог', text: '' },
    ],
  });
  if (!document) throw new Error('no document');
  expect(document.blocks[0]).toEqual({ type: 'heading2', text: '<script>alert(1)</script>' });
  expect(composeDocumentText(document)).toBe(
    '<script>alert(1)</script>\n\n> раз\n> два\n\n[x] Билеты\n[ ] "Виза"\n\nГород | Дни\nТверь | 2\n\n' +
      'Карта —  HTTPS://Example.COM \n\nИтог',
  );
  const cell = 'border:1px solid #bbc2ca;padding:6px 8px;text-align:left;vertical-align:top;';
  expect(composeDocumentHtml(document)).toBe(
    '<div style="line-height:1.5;">' +
      '<h2 style="margin:0 0 8px;">&lt;script&gt;alert(1)&lt;/script&gt;</h2>' +
      '<blockquote style="margin:0 0 12px;padding-left:12px;border-left:3px solid #bbc2ca;">раз<br>два</blockquote>' +
      '<ul style="list-style:none;margin:0 0 12px;padding-left:0;"><li>☑ Билеты</li><li>☐ &quot;Виза&quot;</li></ul>' +
      '<table cellspacing="0" style="border-collapse:collapse;margin:0 0 12px;"><thead><tr>' +
      `<th scope="col" style="${cell}">Город</th><th scope="col" style="${cell}">Дни</th></tr></thead>` +
      `<tbody><tr><td style="${cell}">Тверь</td><td style="${cell}">2</td></tr></tbody></table>` +
      '<p style="margin:0 0 12px;"><a href="https://example.com/">Карта</a></p>' +
      '<p style="margin:0 0 12px;"><strong>Итог</strong></p></div>',
  );
});

test.each([
  ['link', 'https://example.com/a?b=1&c="', 'https://example.com/a?b=1&amp;c=%22'],
  ['button', 'mailto:anna@example.com', 'mailto:anna@example.com'],
  ['image', 'mailto:anna@example.com', ''],
  ['link', 'mailto:anna@example.com?subject=a', ''],
  ['link', 'https://user@example.com', ''],
  ['link', 'https://exam ple.com', ''],
  ['file', 'javascript:alert(1)', ''],
] as const)('a %s block to %s leads to "%s"', (type, url, href) => {
  const blocks: ComposeBlock[] = [{ type, text: 'Имя', url }];
  if (href) expect(composeDocumentHtml({ blocks })).toContain(`<a href="${href}"`);
  else
    expect(() => composeDocumentHtml({ blocks })).toThrow('Укажите допустимый адрес ссылки в блоке письма.');
});

test('list marks and escaping count towards the limits of the finished letter', () => {
  const marked = { blocks: [{ type: 'quote', text: '\n'.repeat(200_000) }] } satisfies {
    blocks: ComposeBlock[];
  };
  expect(() => composeDocumentText(marked)).toThrow(TOO_MUCH);
  const escaped = { blocks: [{ type: 'code', text: '&'.repeat(450_000) }] } satisfies {
    blocks: ComposeBlock[];
  };
  expect(() => composeDocumentHtml(escaped)).toThrow('Оформление письма превышает допустимый размер.');
});
