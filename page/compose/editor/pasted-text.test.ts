/*
 * Sends clipboard HTML, shaped like the output of several programs, through the paste code and
 * checks both results: the string for a plain letter and the blocks for a letter with blocks.
 * `pastedParts` reads the clipboard once per case, and the same parts go to `pastedText` and
 * `partsToBlocks`, so both results rest on one reading. They may differ in form: a table is
 * tab-separated text in one and rows in the other. The last group feeds in huge inputs under a
 * time limit. `DataTransfer` comes from the environment, so the tests need a browser or a
 * substitute for its DOM.
 */
import { expect, test } from 'vitest';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { partsToBlocks } from './pasted-blocks.ts';
import { pastedParts, pastedText } from './pasted-text.ts';

/**
 * A single line break stays inside one paragraph, while a blank line starts the next: 'ООО
 * «Север»\nИНН 77' is one block, but 'План' and the list after it are two.
 */
const paragraph = (text: string): ComposeBlock => ({ type: 'paragraph', text });
/**
 * The block stores no numbers, so the cases expect it only for lists that count 1, 2, 3 without
 * interruption. A list that begins at 3, or steps with text between them, is expected as
 * paragraphs with the numbers written out.
 */
const numbered = (...items: string[]): ComposeBlock => ({ type: 'numbered-list', items });
/**
 * A nested item has no block of its own. It follows its parent's text after a line break, with its
 * mark, so 'свет\n• лампы' is one item.
 */
const bulleted = (...items: string[]): ComposeBlock => ({ type: 'bulleted-list', items });

/**
 * Word writes a list item as a paragraph, not as `<li>`: the level stands only in `mso-list`, and
 * the mark is ordinary text in a span with `mso-list:Ignore`, padded with non-breaking spaces. The
 * expected line keeps the number, puts one space after it and indents three spaces per deeper
 * level, so level 2 with '3.1.' and 'Аванс' gives '   3.1. Аванс'. The bullets '·' and 'o' both
 * become '•'.
 */
const wordItem = (level: number, mark: string, text: string) =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span
style='mso-list:Ignore'>${mark}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;&nbsp; </span></span><![endif]>${text}<o:p></o:p></p>\n\n`;
/**
 * The margin goes into the rule for `MsoNormal`, not onto the paragraphs, so only the style sheet
 * tells how far apart they stand. With '.0001pt', neighbouring paragraphs are expected as lines
 * with a single break between them. The Office settings in the head must not show up in the
 * result.
 */
const word = (
  body: string,
  margin = '8.0pt',
) => `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head>
<!--[if gte mso 9]><xml><o:OfficeDocumentSettings></o:OfficeDocumentSettings></xml><![endif]--><style><!--
 p.MsoNormal, li.MsoNormal, div.MsoNormal {mso-style-parent:""; margin-top:0cm; margin-bottom:${margin};}
--></style></head><body lang=RU><!--StartFragment-->${body}<!--EndFragment--></body></html>`;
/**
 * In this markup the numbering style stands on the `<li>`, not on the `<ol>`, which is why
 * 'lower-alpha' at level 2 must give 'a. лампы'. The case also puts the inner `<ol>` directly into
 * the outer one, beside the items, and still expects its items to belong to the item before it.
 */
const docsItem = (text: string, level = 1, style = 'decimal') =>
  `<li dir="ltr" style="list-style-type:${style};white-space:pre;" aria-level="${level}"><p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:0pt;" role="presentation"><span style="white-space:pre;white-space:pre-wrap;">${text}</span></p></li>`;

/**
 * Without `plain` the clipboard has no usable plain text, and `text` must come from the HTML
 * alone. Where `plain` is given, it may differ from `text`: in the LibreOffice case it lacks the
 * link's address, which the result must have.
 */
type Copied = { from: string; html: string; plain?: string; text: string; blocks: ComposeBlock[] };

// Each case: the clipboard's content, the text in a plain letter, and the blocks in a letter with blocks.
test.each<Copied>([
  {
    from: 'Word, with clauses',
    html: word(`<h1>Договор</h1><p class=MsoNormal>Заказчик<span style='mso-spacerun:yes'>: </span><nobr>ООО «Север»</nobr>,
<span class=SpellE>далее</span> — <b>Заказчик</b>.<o:p></o:p></p>
${wordItem(1, '3.', 'Порядок')}${wordItem(2, '3.1.', 'Аванс')}${wordItem(2, '3.2.', 'Остаток')}${wordItem(1, '4.', 'Срок')}`),
    text: 'Договор\n\nЗаказчик: ООО «Север», далее — Заказчик.\n\n3. Порядок\n   3.1. Аванс\n   3.2. Остаток\n4. Срок',
    blocks: [
      { type: 'heading1', text: 'Договор' },
      paragraph('Заказчик: ООО «Север», далее — Заказчик.'),
      paragraph('3. Порядок\n   3.1. Аванс\n   3.2. Остаток\n4. Срок'),
    ],
  },
  {
    from: 'Word, with steps that have text between them',
    html: word(`${wordItem(1, '1.', 'Открыть')}<p class=MsoNormal>Подождать.</p>${wordItem(1, '2.', 'Закрыть')}
<p class=MsoNormal>Ещё:</p>${wordItem(1, '·', 'свет')}${wordItem(2, 'o', 'лампы')}${wordItem(1, '·', 'звук')}`),
    text: '1. Открыть\n\nПодождать.\n\n2. Закрыть\n\nЕщё:\n\n• свет\n   • лампы\n• звук',
    blocks: [
      ...['1. Открыть', 'Подождать.', '2. Закрыть', 'Ещё:'].map(paragraph),
      bulleted('свет\n• лампы', 'звук'),
    ],
  },
  {
    from: 'Word, without gaps',
    html: word(
      `<p class=MsoNormal>ООО «Север»<o:p></o:p></p>\n<p class=MsoNormal>ИНН 77</p><p class=MsoNormal><o:p>&nbsp;</o:p></p>
<table><tr><td><p class=MsoNormal>Зал<o:p></o:p></p></td><td><p class=MsoNormal>Цена</p><p class=MsoNormal>с НДС</p></td></tr></table>`,
      '.0001pt',
    ),
    text: 'ООО «Север»\nИНН 77\n\nЗал\tЦена с НДС',
    blocks: [paragraph('ООО «Север»\nИНН 77'), { type: 'table', rows: [['Зал', 'Цена\nс НДС']] }],
  },
  {
    from: 'LibreOffice Writer',
    plain:
      'Заказчик: смотри приложение\nИ Порядок расчётов\n    3. Порядок расчётов\n        3.1. Аванс 30 %\n    4. Срок\n\nМежду\n',
    html: `<html><head><style type="text/css">p { margin-bottom: 0.1in }</style></head><body><p style="line-height: 100%; margin-bottom: 0in">Заказчик:
смотри <a href="https://a.example/x">приложение</a></p>
<ol start="3">
	<li><p style="margin-bottom: 0in">Порядок
	расчётов</p>
	<ol>
		<li><p style="margin-bottom: 0in">Аванс 30
		%</p>
	</ol>
	<li><p style="margin-bottom: 0in">Срок</p>
</ol>
<p style="margin-bottom: 0in"><br/>

</p>
<p style="margin-bottom: 0in">Между</p></body></html>`,
    text: 'Заказчик: смотри приложение <https://a.example/x>\n\n3. Порядок расчётов\n   3.1. Аванс 30 %\n4. Срок\n\nМежду',
    blocks: [
      paragraph('Заказчик: смотри приложение <https://a.example/x>'),
      paragraph('3. Порядок расчётов\n   3.1. Аванс 30 %\n4. Срок'),
      paragraph('Между'),
    ],
  },
  {
    from: 'Google Docs',
    html: `<meta charset='utf-8'><b style="font-weight:normal;" id="docs-internal-guid-1f"><p dir="ltr" style="margin-top:0pt;margin-bottom:0pt;"><span style="white-space:pre-wrap;">План</span></p><br /><ol style="margin-top:0;margin-bottom:0;">${docsItem('свет')}<ol>${docsItem('лампы', 2, 'lower-alpha')}${docsItem('шнуры', 2, 'lower-alpha')}</ol>${docsItem('звук')}</ol></b><br class="Apple-interchange-newline">`,
    text: 'План\n\n1. свет\n   a. лампы\n   b. шнуры\n2. звук',
    blocks: [paragraph('План'), numbered('свет\na. лампы\nb. шнуры', 'звук')],
  },
  {
    from: 'Google Sheets',
    html: `<google-sheets-html-origin><style type="text/css"><!--td {border: 1px solid #cccccc;}--></style><table xmlns="http://www.w3.org/1999/xhtml" data-sheets-root="1"><colgroup><col width="100"/></colgroup><tbody><tr><td></td><td data-sheets-value="{}">янв</td></tr><tr><td>Свет</td><td>12,5</td></tr></tbody></table></google-sheets-html-origin>`,
    text: '\tянв\nСвет\t12,5',
    blocks: [
      {
        type: 'table',
        rows: [
          ['', 'янв'],
          ['Свет', '12,5'],
        ],
      },
    ],
  },
  {
    from: 'Word in the browser, where each item is a list',
    html: [1, 2, 3]
      .map((n) => `<div class="ListContainerWrapper"><ol start="${n}"><li><p>шаг ${n}</p></li></ol></div>`)
      .join(''),
    text: '1. шаг 1\n2. шаг 2\n3. шаг 3',
    blocks: [numbered('шаг 1', 'шаг 2', 'шаг 3')],
  },
  {
    from: 'a chat',
    plain: 'Анна 12:30\nДа, 👍\n  завтра\n\nГлеб',
    html: `<div class="m" style="white-space: pre-wrap;"><span>Анна</span> <time>12:30</time></div><div style="white-space: pre-wrap;">Да, <img alt="👍" src="x"><img alt="Фото" src="x">
  завтра

Глеб</div>`,
    text: 'Анна 12:30\nДа, 👍\n  завтра\n\nГлеб',
    blocks: [paragraph('Анна 12:30\nДа, 👍\n  завтра'), paragraph('Глеб')],
  },
  {
    from: 'a page',
    html: `План<table><caption>Смета</caption><tr><th>Зал<th>Цена<tr><td>Большой<br>зал<td>12</table><pre><code>if a:<br>  b = 2


c = 3
</code></pre><blockquote><p>Раз<wbr>два</p><p>три</p></blockquote><ul><li><div>свет<ul><li>лампы</ul></div></ul><ol type=I start=4><li>глава</ol>`,
    text: 'План\n\nСмета\n\nЗал\tЦена\nБольшой зал\t12\n\nif a:\n  b = 2\n\n\nc = 3\n\n> Раздва\n> \n> три\n\n• свет\n   • лампы\nIV. глава',
    blocks: [
      paragraph('План'),
      paragraph('Смета'),
      {
        type: 'table',
        rows: [
          ['Зал', 'Цена'],
          ['Большой\nзал', '12'],
        ],
      },
      { type: 'code', text: 'if a:\n  b = 2\n\n\nc = 3' },
      { type: 'quote', text: 'Раздва\n\nтри' },
      paragraph('• свет\n   • лампы\nIV. глава'),
    ],
  },
  {
    from: 'a code editor',
    html: `<meta charset='utf-8'><div style="color: #ccc;font-family: 'Droid Sans Mono', 'monospace', monospace;line-height: 19px;white-space: pre;"><div><span style="color: #c58;">if</span><span> a:</span></div><div><span>    b = 2</span></div><br><div><span>c = 3</span></div></div>`,
    text: 'if a:\n    b = 2\n\nc = 3',
    blocks: [{ type: 'code', text: 'if a:\n    b = 2\n\nc = 3' }],
  },
  {
    from: 'one line of a code editor',
    html: `<div style="font-family: Consolas, 'Courier New', monospace;white-space: pre;"><div><span>index</span></div></div>`,
    text: 'index',
    blocks: [paragraph('index')],
  },
  {
    from: 'a word',
    plain: ' слово ',
    html: '<span>слово</span>',
    text: ' слово ',
    blocks: [paragraph('слово')],
  },
])('a text copied from $from', ({ html, plain = '', text, blocks }) => {
  // A `DataTransfer` made by its constructor can be written to, unlike the one that a real paste
  // event hands over.
  const clipboard = new DataTransfer();
  clipboard.setData('text/html', html);
  // An empty string reads back just like a missing entry, and `pastedText` then returns the text
  // of the parts without touching its ends.
  clipboard.setData('text/plain', plain);
  // An error in the parser doesn't surface here: `pastedParts` catches it and returns an empty
  // list. It shows as a mismatch below, with the plain text in place of the expected text and no
  // parts to make blocks from.
  const parts = pastedParts(clipboard);
  // The comparison is exact, including spaces at the ends. For ' слово ' one space is found on
  // each side of the plain text and put around 'слово' from the HTML. Only spaces count: the line
  // break that ends LibreOffice's plain text adds nothing after 'Между'.
  expect(pastedText(clipboard, parts)).toBe(text);
  // `partsToBlocks` never sees the plain text, so the spaces around a copied word can't reach the
  // blocks: the same case expects 'слово' here.
  expect(partsToBlocks(parts)).toEqual(blocks);
});

// Each of them had held up the window for minutes.
test.each([
  { what: 'lists within lists', html: `${'<ul><li>'.repeat(400)}${'<li>свет'.repeat(20_000)}` },
  {
    what: 'cells that reach over each other',
    html: `<table>${'<tr><td rowspan=0 colspan=1000>свет</tr>'.repeat(2_000)}</table>`,
  },
  { what: 'a line in thousands of pieces', html: '<span>свет </span>'.repeat(90_000) },
])('$what are read in seconds', { timeout: 60_000 }, ({ html }) => {
  const clipboard = new DataTransfer();
  clipboard.setData('text/html', html);
  // The plain text has to be short, because `pastedParts` skips the HTML when the plain text
  // exceeds the letter's limit, and then nothing slow would run.
  clipboard.setData('text/plain', 'свет');
  // The plain text matches this pattern too, so a result that falls back to it also passes. What
  // this group measures is the time, with a limit of 60 seconds for each input.
  expect(pastedText(clipboard, pastedParts(clipboard))).toMatch(/^свет/);
});
