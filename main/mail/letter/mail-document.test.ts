/*
 * Runs whole HTML letters through `mailDocument` and compares the resulting tree, appearance and
 * limits with exact expectations. Letters with broken markup also go through `htmlText`, because
 * both conversions must keep the same words. The limit cases come in pairs on either side of a
 * boundary, so a change to a constant or to what is counted shows up here. The last test measures
 * pauses instead of results.
 */
import { expect, test } from 'vitest';
import type { MailDocumentNode } from '../../../shared/mail/document.ts';
import { longestPause } from '../../../tests/longest-pause.ts';
import { htmlText } from './html-text.ts';
import { mailDocument } from './mail-document.ts';

const PNG = Buffer.from('89504e470d0a1a0a', 'hex');
const nested = (depth: number) => `${'<div>'.repeat(depth)}текст`;

test('only harmless content remains of a hostile letter', async () => {
  const hostile = `<!doctype html><html lang="ru"><head><title>Счёт</title><style>p{color:red}</style>
    <meta http-equiv="refresh" content="0;url=https://evil.example.com"><link rel="stylesheet" href="//evil"></head>
    <body bgcolor="#fff" onload="steal()"><script>steal()</script><iframe src="https://evil.example.com"></iframe>
    <form action="https://evil.example.com"><input value="1"><select><option>2</select><button>3</button></form>
    <p style="background:url(x)" onclick="steal()">Ваш <o:p>заказ</o:p>&nbsp;&lt;b&gt;</p>
    <a href="javascript:steal()" class="x">раз</a><a href="mailto:a@b.ru">два</a>
    <a href="HTTPS://Shop.com/?a=1&amp;b=2">три</a><img src="data:image/png;base64,AA" alt="четыре"></body></html>`;
  const result = await mailDocument(hostile);
  // White space between the blocks stays in the tree as strings of its own, which don't matter
  // here.
  const document = result?.document.filter((node) => typeof node !== 'string' || node.trim() !== '');
  // The unknown `o:p` leaves no node, but its tags split the text into three strings. A link with
  // a refused address becomes a `span` if it has attributes to keep, and otherwise only its text
  // remains.
  expect(document).toEqual([
    { tag: 'p', children: ['Ваш ', 'заказ', '\u00a0<b>'], attributes: { style: 'background:url(x)' } },
    { tag: 'span', children: ['раз'], attributes: { class: 'x' } },
    'два',
    { link: 'https://shop.com/?a=1&b=2', children: ['три'] },
  ]);
  expect(result?.documentAppearance).toEqual({
    html: { lang: 'ru' },
    body: { bgcolor: '#fff' },
    styles: ['p{color:red}'],
  });
});

test.each([
  [
    'a head that nobody closed',
    '<head><title>Заказ</title><style>p{}</style><p>Ваш <b>заказ</b></p><p>готов</p>',
  ],
  ['text right behind the head', '<html><head><meta name="a">\n Ваш <b>заказ</b><p>готов</p></html>'],
  ['a second document', '<head><div>Ваш</div></head><html><head><title>2</title></head>заказ <head>готов'],
  ['a poll that nobody closed', '<form><input type="radio">Ваш<select><option>1</select><p>заказ<td>готов'],
  ['a button that nobody closed', '<button>Ваш<p>заказ</p>готов'],
])('the whole letter is shown in spite of %s', async (_, html) => {
  // Joining with spaces separates words from neighbouring nodes; the extra spaces are collapsed
  // before the comparison.
  const textOf = (node: MailDocumentNode): string =>
    typeof node === 'string' ? node : 'children' in node ? node.children.map(textOf).join(' ') : '';
  const shown = (await mailDocument(html))?.document.map(textOf).join(' ');
  expect(shown?.replace(/\s+/g, ' ').trim()).toBe('Ваш заказ готов');
  expect((await htmlText(html)).replace(/\s+/g, ' ')).toBe('Ваш заказ готов');
});

// The blank between the rows must not start a second `tbody`. A colspan of 3 is kept, while 100
// has three digits and is left out.
test('a table gets the sections that a browser gives it', async () => {
  const table =
    '<table><caption>К</caption> <tr><td colspan="3">1</td></tr> <tr><th colspan="100">2</th></tr></table>';
  const cell = (tag: string, text: string, span?: number) => ({
    tag: 'tr',
    children: [{ tag, children: [text], ...(span && { span }) }],
  });
  expect((await mailDocument(table))?.document).toEqual([
    {
      tag: 'table',
      children: [
        { tag: 'caption', children: ['К'] },
        { tag: 'tbody', children: [cell('td', '1', 3), cell('th', '2')] },
      ],
    },
  ]);
});

// The id matches although the attachment has angle brackets and the address has `%40`. The SVG
// isn't accepted as a picture, `cid:%` can't be decoded, and the ninth remote image exceeds the
// limit of 8.
test('embedded pictures are included, external ones only by their address', async () => {
  const attachments = [
    { cid: '<logo@shop>', content: PNG },
    { contentId: 'page', content: Buffer.from('<svg onload="steal()"/>') },
  ];
  const remote = Array.from({ length: 9 }, (_, n) => `<img src="https://shop.com/${n}.png#x">`).join('');
  const html = `<img src="cid:logo%40shop" alt="Лого" width="9"><img src="CID:page"><img src="cid:%">${remote}`;
  const document = (await mailDocument(html, attachments))?.document;
  expect(document?.[0]).toEqual({
    image: `data:image/png;base64,${PNG.toString('base64')}`,
    alt: 'Лого',
    attributes: { width: '9' },
  });
  expect(document?.slice(1)).toEqual(
    Array.from({ length: 8 }, (_, n) => ({ remoteImage: `https://shop.com/${n}.png`, alt: '' })),
  );
});

// The 18 pixel images must not use up the image limit, whereas the 8 pictures that are only 1 high
// do. Both buttons then lose their image: the first shows its description, the second has none and
// shows the host of its link.
test('a button after many pictures is still shown', async () => {
  const pixels =
    '<img src="https://shop.com/p.gif" width="1" height="1"><img src="https://a.com/p" style="width:1px; height:0">';
  const pictures = '<img src="https://shop.com/a.png" width="600" height="1">'.repeat(8);
  const button = (alt: string, src: string) =>
    `<a href="https://shop.com/ok"> <b><img src="${src}" alt="${alt}"></b></a>`;
  const late = button('Подтвердить адрес', 'https://shop.com/b.png') + button('', 'http://shop.com/b.png');
  const document = (await mailDocument(pixels.repeat(9) + pictures + late))?.document;
  const link = 'https://shop.com/ok';
  expect(document?.slice(0, 8).every((node) => typeof node === 'object' && 'remoteImage' in node)).toBe(true);
  const empty = { tag: 'b', children: [] };
  expect(document?.slice(8)).toEqual([
    { link, children: [' ', empty, 'Подтвердить адрес'] },
    { link, children: [' ', empty, 'shop.com'] },
  ]);
});

// The colour is placed before the letter's own style, so by the rules of CSS a colour given there
// would win.
test('white text on black set by old HTML attributes is readable', async () => {
  const letter = await mailDocument('<body bgcolor="#000000" text="ffffff" style="margin:0">Текст</body>');
  expect(letter?.documentAppearance?.body).toEqual({ bgcolor: '#000000', style: 'color:#ffffff;margin:0' });
});

// The first large picture leaves 597,152 of 2,097,152 bytes. Its repetition doesn't fit, the small
// one does and leaves 97,152, and the small one's repetition fails again. So each use counts, not
// each attachment.
test('embedded pictures are limited to 2 MiB in total, and a smaller one still fits after a large one', async () => {
  const picture = (size: number) => Buffer.concat([PNG], size);
  const attachments = [
    { cid: 'large', content: picture(1_500_000) },
    { cid: 'small', content: picture(500_000) },
  ];
  const html =
    '<img src="cid:large"><img src="cid:large" alt="2"><img src="cid:small" alt="3"><img src="cid:small">';
  const images = (await mailDocument(html, attachments))?.document;
  expect(images?.map((node) => (typeof node === 'object' && 'alt' in node ? node.alt : node))).toEqual([
    '',
    '3',
  ]);
});

test.each([
  ['style="a"', ['p{}']],
  ['type="text/less"', undefined],
  ['media="print"', ['@media print {\np{}\n}']],
  ['media="print{}"', undefined],
])('a style sheet with %s gives %j', async (attributes, styles) => {
  const result = await mailDocument(`<body><style ${attributes}> p{} </style>текст</body>`);
  expect(result?.documentAppearance?.styles).toEqual(styles);
});

// The comment after 4,096 line breaks is the node too many. Entities count as decoded, so
// 1,250,000 bytes of `&amp;` are just 250,000 characters. Elements inside `svg` count neither as
// nodes nor as levels. The Cyrillic letters take two bytes each, which puts the last case over the
// byte limit although it has about a million characters.
test.each([
  ['only white space', ' \n', false],
  ['nothing but dropped elements', '<script>1</script> <!-- 2 -->', false],
  ['48 levels', nested(48), true],
  ['49 levels', nested(49), false],
  ['4,096 nodes', '<br>'.repeat(4_096), true],
  ['4,097 nodes', `${'<br>'.repeat(4_096)}<!-- -->`, false],
  ['much inside a dropped element', `<svg>${'<b>'.repeat(900)}${'<i></i>'.repeat(9_000)}</svg>текст`, true],
  ['250,000 characters', '&amp;'.repeat(250_000), true],
  ['250,001 characters', '&amp;'.repeat(250_001), false],
  ['more than 2,000,000 bytes', `<p>1</p><!--${'я'.repeat(1_000_000)}-->`, false],
])('HTML with %s gives a document: %s', async (_, html, isDocument) => {
  expect((await mailDocument(html)) !== undefined).toBe(isDocument);
});

// The inputs stay just below 2,000,000 bytes; larger ones would be refused before any parsing and
// would measure nothing.
test.each([
  ['tiny elements', '<b></b>'.repeat(285_000)],
  ['tiny elements in a dropped one', `<svg>${'<b></b>'.repeat(285_000)}`],
  ['elements without end', '<b>'.repeat(660_000)],
  ['elements without end in a dropped one', `<svg>${'<b>'.repeat(660_000)}`],
  ['attributes', `<svg ${Array.from({ length: 250_000 }, (_, n) => `a${n}`).join(' ')}>`],
  ['one attribute', `<p title="${'&'.repeat(1_999_000)}">`],
])('2 MB of %s never block the process', async (_, html) => {
  const longest = await longestPause(() => mailDocument(html));
  // Measured: under 30 ms. The limit allows for a busy machine; the fault takes seconds.
  expect(longest).toBeLessThan(500);
});
