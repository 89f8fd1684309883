/*
 * Checks in a real browser how `MessageBody` shows letters: their text, links, pictures, size,
 * search hits and keys, and what a letter's process may ask of the page. A letter is drawn in the
 * document of a frame, so the tests render into a small scrolling pane and then look inside
 * through the helpers for shown letters. Drawing and messages between page and frame take time,
 * which is why nearly every check first waits or polls. Some tests replace browser functions or
 * prepare the page's frames, and these steps must come before the render.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { MailDocumentAppearance, MailDocumentNode } from '../../shared/mail/document.ts';
import { clickInLetter, letterFrame, mailFrame, shownLetter, shownText } from '../testing/shown-letter.ts';
import { MessageBody, type MessageBodyProps } from './message-body.tsx';

/**
 * Shared by the tests, so calls add up. A test either looks at the last call or clears the mock
 * first.
 */
const openLink = vi.fn();

/**
 * The pane is 500 px wide and 400 px high unless a test says otherwise, and the size checks below
 * depend on that. The props are spread last so that they replace the defaults.
 */
function Letter({ scroller = 400, ...props }: Partial<MessageBodyProps> & { scroller?: number }) {
  return (
    <div className="reader-content" style={{ width: 500, height: scroller, overflow: 'auto' }}>
      <MessageBody
        document={undefined}
        appearance={undefined}
        text="Обычный текст письма"
        openLink={openLink}
        externalImages={undefined}
        {...props}
      />
    </div>
  );
}

/**
 * Looks for a part of the text, so a short string is enough to know that the letter has been
 * drawn.
 */
const shown = (text: string) => vi.waitUntil(() => shownText().includes(text));
const paragraph = (text: string): MailDocumentNode => ({ tag: 'p', children: [text] });
/**
 * The name is both the end of the address and the alternative text, so a test can tell from either
 * which picture it deals with.
 */
const remote = (name: string): MailDocumentNode => ({
  remoteImage: `https://images.example.com/${name}`,
  alt: name,
});
const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';

afterEach(() => {
  // The root element outlives each test, so a theme left on it would colour the next letter.
  document.documentElement.removeAttribute('data-theme');
});

test('a plain letter shows its text, and a designed one can show both forms', async () => {
  const { rerender } = await render(<Letter document={[]} />);
  await shown('Обычный текст письма');
  // An empty document counts as a plain letter: there is no second form to switch to and no search
  // hit to jump to.
  expect(page.getByRole('button').elements()).toEqual([]);

  await rerender(<Letter document={[paragraph('Письмо с оформлением')]} />);
  await shown('Письмо с оформлением');
  await page.getByRole('button', { name: 'Обычный текст' }).click();
  await shown('Обычный текст письма');
  // The name stays the same in both states, so the button is found by its pressed state, which
  // must be announced too.
  await page.getByRole('button', { name: 'Обычный текст', pressed: true }).click();
  await shown('Письмо с оформлением');
});

test('a letter whose frame never answers shows its text in the page', async () => {
  // A frame prepared earlier has already loaded and would answer. Without it the letter needs a
  // new one, which the next line keeps from loading.
  for (const prepared of document.querySelectorAll('iframe')) prepared.remove();
  // The replaced setter ignores the address. It has to be restored at the end, or the frames of
  // later tests would stay empty too.
  const address = vi.spyOn(HTMLIFrameElement.prototype, 'src', 'set').mockReturnValue();
  await render(<Letter document={[paragraph('Письмо с оформлением')]} />);
  // Searches the page itself and not the frame, so this finds only the replacement text.
  await expect.element(page.getByText('Обычный текст письма')).toBeVisible();
  address.mockRestore();
});

test('only the visible part of a long text is laid out, but all of it can be copied', async () => {
  const text = Array.from({ length: 20_000 }, (_, line) =>
    line % 500 ? `строка ${line}` : `https://example.com/${line}`,
  ).join('\n');
  await render(<Letter text={text} />);
  await shown('строка 1');
  const parts = shownLetter().body.children;
  // Asks the child, because `content-visibility: auto` skips the contents of an element and not
  // the element itself.
  const isLaidOut = (part?: Element) =>
    part?.firstElementChild?.checkVisibility({ contentVisibilityAuto: true });
  await expect.poll(() => [isLaidOut(parts[0]), isLaidOut([...parts].at(-1))]).toEqual([true, false]);
  // The selection also covers the parts that are not laid out. Its text must equal the source
  // exactly, with each line break and link.
  shownLetter().getSelection()?.selectAllChildren(shownLetter().body);
  expect(shownLetter().getSelection()?.toString()).toBe(text);
});

test('each line of a plain text has its own reading direction', async () => {
  await render(<Letter text={'Привет.\nשלום.'} />);
  await shown('Привет');
  const letters = shownLetter();
  // Both lines are in one text node, so the indexes below count across the line break: 0 to 6 is
  // the first line, 7 the break and 8 to 12 the second line.
  const line = letters.createTreeWalker(letters.body, NodeFilter.SHOW_TEXT).nextNode() as Text;
  const leftOf = (index: number) => {
    const range = letters.createRange();
    range.setStart(line, index);
    range.setEnd(line, index + 1);
    return range.getBoundingClientRect().left;
  };
  // Index 6 is the full stop of the Russian line, to the right of its first letter. Index 12 is
  // that of the Hebrew line, which must be to the left of its first letter at index 8.
  expect(leftOf(6)).toBeGreaterThan(leftOf(0));
  expect(leftOf(12)).toBeLessThan(leftOf(8));
});

test('web addresses in a plain text become links, without the punctuation around them', async () => {
  // The first address loses the bracket and full stop behind it, because the bracket was opened
  // before the address. The second keeps its closing bracket, having opened it itself, and loses
  // the comma. Quotation marks end the third, and ftp isn't linked. The last ends before U+202E,
  // which reverses the display of what follows, so that "gpj.exe" would look like "exe.jpg".
  const text =
    'Вход (https://a.example/x?y=1). См. https://b.example/Зал_(музей), «http://c.example/», ftp://d.example, https://e.example/\u202Egpj.exe';
  await render(<Letter text={text} />);
  await shown('Вход');
  const links = [...shownLetter().links];
  expect(links.map((link) => link.textContent)).toEqual([
    'https://a.example/x?y=1',
    'https://b.example/Зал_(музей)',
    'http://c.example/',
    'https://e.example/',
  ]);
  // Making links must not lose or move a character. The letter only adds a line break at the end.
  expect(shownLetter().body.textContent).toBe(`${text}\n`);
  await clickInLetter(() => links[0]);
  await expect.poll(() => openLink.mock.lastCall).toEqual(['https://a.example/x?y=1']);
});

test('links copied from a letter keep their addresses', async () => {
  await render(<Letter document={[{ link: 'https://a.example/', children: ['Билет'] }]} />);
  await shown('Билет');
  const [link] = shownLetter().links;
  // Dispatching the event runs the letter's listeners at once, so the next check sees the links as
  // they are at the moment of copying.
  shownLetter().body.dispatchEvent(new ClipboardEvent('copy', { bubbles: true }));
  // The browser copies after all listeners have run.
  expect(link?.href).toBe('https://a.example/');
  // With a valid address the browser would show it under the pointer, or connect to the server.
  await expect.poll(() => URL.canParse(link?.href ?? '')).toBe(false);
});

test('an address typed as text in a formatted letter becomes a link', async () => {
  // This link's own text looks like a different address. It must remain one link to its own
  // target, without a second one inside.
  const link: MailDocumentNode = { link: 'https://a.example/', children: ['https://b.example/'] };
  const typed = { tag: 'b', children: ['Адрес: https://c.example/.'] } satisfies MailDocumentNode;
  await render(<Letter document={[{ tag: 'p', children: [link, typed] }]} />);
  await shown('Адрес');
  // The title carries the real address, since `href` holds a placeholder outside of copying.
  expect([...shownLetter().links].map(({ title }) => title)).toEqual([
    'https://a.example/',
    'https://c.example/',
  ]);
  expect(shownLetter().body.textContent).toBe('https://b.example/Адрес: https://c.example/.');
});

test('only allowed elements of a letter are built, and its links open in the browser', async () => {
  const hostile = [
    { tag: 'script', children: ['document.title = "письмо"'] },
    { tag: 'iframe', children: [] },
    { tag: 'form', children: [{ tag: 'b', children: ['Форма'] }] },
    {
      tag: 'meta',
      children: [],
      attributes: { 'http-equiv': 'refresh', content: '0;url=https://example.com' },
    },
    { link: 'javascript:alert(1)', children: ['Ловушка'] },
    { image: 'https://example.com/a.png', alt: 'Чужая картинка' },
    { tag: 'p', children: ['Текст'], attributes: { onclick: 'alert(1)', class: 'lead' } },
    { link: 'https://example.com/page', children: ['Ссылка'] },
  ] satisfies MailDocumentNode[];
  await render(<Letter document={hostile} />);
  await shown('Ссылка');
  // Script, frame, form and meta element are gone with all they contain, and so is the link with a
  // `javascript:` address. The picture keeps only its alternative text, because its address isn't
  // loaded from here. The paragraph loses `onclick` but keeps its class.
  expect(shownLetter().body.innerHTML).toBe(
    '<img alt="Чужая картинка"><p class="lead">Текст</p><a href="http://" title="https://example.com/page">Ссылка</a>',
  );
  await clickInLetter(() => shownLetter().links[0]);
  await expect.poll(() => openLink.mock.lastCall).toEqual(['https://example.com/page']);
  // The frame still shows its first document, so neither the refresh nor the click has navigated
  // it.
  expect(shownLetter().URL).toBe('about:srcdoc');
});

/** Shows a letter and returns a function that sends messages to the page as its process could. */
async function showTakenOver(node: MailDocumentNode) {
  let page: MessagePort | undefined;
  // The real constructor must be kept before the spy replaces it, or the replacement would call
  // itself without end.
  const Channel = MessageChannel;
  // An ordinary function, because an arrow function can't be called with `new`. The object it
  // returns becomes the result, so the page gets real ports while the test keeps hold of the
  // first.
  const opening = vi.spyOn(window, 'MessageChannel').mockImplementation(function channel() {
    const { port1, port2 } = new Channel();
    page = port1;
    return { port1, port2 };
  });
  await render(<Letter document={[paragraph('Билеты:'), node]} />);
  await shown('Билеты');
  opening.mockRestore();
  // Calls the page's handler directly with a name and a value, so a test can send what the
  // letter's own script never would.
  return (name: string, value?: unknown) =>
    page?.onmessage?.(new MessageEvent('message', { data: [name, value] }));
}

test("the next letter gets another process, whatever this one's process reports", async () => {
  const say = await showTakenOver(paragraph('Текст'));
  // The spare frame is the one with a title that is still hidden. It becomes visible when a letter
  // takes it.
  const prepared = () => document.querySelector('iframe[title][hidden]');
  const first = await vi.waitUntil(prepared);
  await expect
    .poll(() => {
      // Reports again at every try. `prepareLetterFrame` restarts its timer of 1000 ms at each
      // call, so if every report led to such a call, the change of process would be put off for
      // ever.
      say('painted');
      return prepared();
    })
    .not.toBe(first);
});

test("a letter's process can only open the letter's links after a click, and can't press keys that delete", async () => {
  // Earlier tests have opened links, and the checks below count calls from zero.
  openLink.mockClear();
  const say = await showTakenOver({ link: 'https://a.example/', children: ['Вход'] });
  const ask = (address: string) => say('link', address);
  // Longer than the page waits for a late click.
  const settled = () => new Promise((resolve) => setTimeout(resolve, 500));
  const pressed = vi.fn();
  document.addEventListener('keydown', pressed, { once: true });
  say('pageKey', { key: 'n', ctrlKey: true });
  // The address is in the letter, but nobody has clicked, so the request must lapse after the 300
  // ms that `mayOpenLink` waits.
  ask('https://a.example/');
  await settled();
  // Now there is a click, on a paragraph that asks for nothing itself. The address still fails,
  // because the letter contains it only without the added query, which could carry text out of the
  // letter.
  await clickInLetter(() => shownLetter().querySelector('p'));
  ask('https://a.example/?mail=secret');
  await settled();
  expect(openLink).not.toHaveBeenCalled();
  // Tries both kinds of key message, since neither may pass on a key that deletes.
  for (const name of ['letterKey', 'pageKey']) say(name, { key: 'Delete' });
  expect(pressed).not.toHaveBeenCalled();
  // A real click on the real link must still work, and must open the page exactly once.
  await clickInLetter(() => shownLetter().links[0]);
  await expect.poll(() => openLink.mock.calls).toEqual([['https://a.example/']]);
});

test("another frame's process can't draw into a letter", async () => {
  const { rerender } = await render(<Letter document={[paragraph('Первое')]} />);
  await shown('Первое');
  const stranger = document.body.appendChild(document.createElement('iframe'));
  const { port1, port2 } = new MessageChannel();
  const view = stranger.contentWindow as Window & typeof globalThis;
  // A function made with the stranger's own `Function` runs as code of that window, so the message
  // names the stranger as its source. Called directly from here, it would seem to come from the
  // page.
  new view.Function('letter', 'port', 'letter.postMessage(undefined, "*", [port])')(
    mailFrame().contentWindow,
    port2,
  );
  const appearance = { styles: ['p::before { content: "Подделка" }'] };
  // Has the form of a letter. If the frame had accepted the port, this style would now be in it.
  port1.postMessage(['letter', { nodes: [], appearance, isDesigned: true }]);
  await new Promise((resolve) => setTimeout(resolve, 500));
  // The page's own connection must have survived, so that the next letter still arrives.
  await rerender(<Letter document={[paragraph('Второе')]} />);
  await shown('Второе');
  expect(shownLetter().head.textContent).not.toContain('Подделка');
  stranger.remove();
});

test('style rules that could block the window are removed from a letter', async () => {
  // `\61` is the CSS escape for "a", so the first selector is `:has(b)`, written so that a search
  // for the word misses it. The list also contains a plain `p`, which would turn the paragraph red
  // if any of the rule were left.
  const slow = 'p:h\\61s(b), b~i, p { color: red }';
  const styles = [`${slow} p { font-weight: 700 } @media all { ${slow} p { font-style: italic } }`];
  const bold: MailDocumentNode = { tag: 'b', children: ['Скидка'] };
  await render(<Letter document={[{ tag: 'p', children: [bold] }]} appearance={{ styles }} />);
  await shown('Скидка');
  const { color, fontWeight, fontStyle } = getComputedStyle(shownLetter().querySelector('p') as Element);
  expect([fontWeight, fontStyle]).toEqual(['700', 'italic']);
  expect(color).not.toBe('rgb(255, 0, 0)');
});

test('effects drawn by the graphics process of all windows are removed from a letter', async () => {
  const effects = 'backdrop-filter: blur(9px); filter: blur(9px)';
  // Puts the effects into a plain rule, a nested one and the steps of an animation. The style
  // attribute below adds a fourth place, with `!important`.
  const styles = [
    `p { ${effects} } @media all { b { ${effects} } i { ${effects} } }`,
    `@keyframes k { from, to { ${effects}; color: red } } u { animation: k 9s }`,
  ];
  const marked = ['b', 'i', 'u'].map((tag): MailDocumentNode => ({ tag, children: [tag] }));
  const style = `${effects} !important; font-weight: 700`;
  const nodes: MailDocumentNode[] = [{ tag: 'p', children: ['Скидка', ...marked], attributes: { style } }];
  await render(<Letter document={nodes} appearance={{ styles }} />);
  await shown('Скидка');
  // In document order these are p, b, i and u, so index 0 is the paragraph and index 3 the
  // animated element.
  const elements = [...shownLetter().querySelectorAll('p, b, i, u')].map((element) =>
    getComputedStyle(element),
  );
  expect(elements.map(({ filter, backdropFilter }) => [filter, backdropFilter])).toEqual(
    Array(4).fill(['none', 'none']),
  );
  // The other declarations next to the effects must survive: bold from the style attribute, and
  // red from the animation, where both ends have the same colour.
  expect([elements[0]?.fontWeight, elements[3]?.color]).toEqual(['700', 'rgb(255, 0, 0)']);
});

// The heights follow from the content and not from the window: 300 plus twice 20 of padding gives
// 340, three parts of 100 give 300, two of 150 give 300, and a part at 100 with a height of 200
// ends at 300. An empty letter still gets 24, and 30,000 is cut to 12,000.
test.each<{ name: string; nodes: MailDocumentNode[]; appearance?: MailDocumentAppearance; height: number }>([
  { name: 'that shows nothing', nodes: [paragraph('')], height: 24 },
  {
    name: 'as tall as its window and a bit more',
    nodes: [{ tag: 'div', children: [], attributes: { style: 'height:300px' } }],
    appearance: { styles: ['body { min-height: 100vh; padding: 20px }'] },
    height: 340,
  },
  {
    name: 'with parts that take their height from its window',
    nodes: ['height:100vh', 'max-height:100vh', 'height:100px'].map((style) => ({
      tag: 'div',
      attributes: { style },
      children: [{ tag: 'div', children: [], attributes: { style: 'height:100px' } }],
    })),
    height: 300,
  },
  {
    name: 'whose parts share the height of its window',
    nodes: ['', 'position:fixed;inset:0'].map((style) => ({
      tag: 'div',
      attributes: { style: `${style};height:100%;overflow:auto` },
      children: [{ tag: 'div', children: [], attributes: { style: 'height:150px' } }],
    })),
    appearance: { styles: ['html, body { height: 100% }'] },
    height: 300,
  },
  {
    name: 'that places its parts itself',
    nodes: [
      {
        tag: 'div',
        children: [],
        attributes: { style: 'position:absolute;top:100px;width:90px;height:200px' },
      },
    ],
    height: 300,
  },
  {
    name: 'of endless length',
    nodes: [{ tag: 'div', children: [], attributes: { style: 'height:30000px' } }],
    height: 12_000,
  },
])('a letter $name gets a frame of $height px', async ({ nodes, appearance, height }) => {
  await render(<Letter document={nodes} appearance={appearance} />);
  // Several of these letters have no text to wait for, so the first element in the body shows that
  // the letter is drawn.
  await vi.waitUntil(() => shownLetter()?.body?.childElementCount > 0);
  await expect.poll(() => mailFrame().clientHeight).toBe(height);
  // A letter as tall as its window must not grow with every frame drawn.
  for (let drawn = 0; drawn < 4; drawn += 1) await new Promise(requestAnimationFrame);
  // A height in `vh` grows with the frame. If the frame followed it, each drawing would add to the
  // last, as with the 40 px of padding in the second case.
  expect(mailFrame().clientHeight).toBe(height);
});

test('the content below a letter moves when pictures load, but not when the letter changes its own height', async () => {
  const attributes = { style: 'display:block;height:50px' };
  const nodes: MailDocumentNode[] = [
    { tag: 'div', children: [], attributes: { style: 'height:200px' } },
    { remoteImage: 'https://images.example.com/a', alt: '', attributes },
  ];
  Object.assign(window, { velmora: { loadExternalMailImage: async () => PICTURE } });
  const { rerender } = await render(<Letter document={nodes} />);
  // The picture isn't allowed yet and takes no room, so only the 200 px of the first part count.
  await expect.poll(() => mailFrame().clientHeight).toBe(200);
  // Changes the height as a `:hover` rule or an animation does.
  const changing = shownLetter().querySelector('div') as HTMLElement;
  // Runs through all heights up to 900 px every 90 ms, so the 20 drawings below meet many
  // different ones.
  const animation = changing.animate({ height: ['0', '900px'] }, { duration: 90, iterations: Infinity });
  for (let drawn = 0; drawn < 20; drawn += 1) {
    await new Promise(requestAnimationFrame);
    expect(mailFrame().clientHeight).toBe(200);
  }
  animation.cancel();
  changing.style.height = '900px';
  const root = shownLetter().documentElement;
  // Content that has outgrown the fixed frame must stay reachable, so the letter begins to scroll
  // by itself.
  await vi.waitUntil(() => getComputedStyle(root).overflowY === 'auto');
  root.scrollTop = 1_000;
  // The browser limits the position to what can be scrolled: 900 px of content less the 200 px of
  // the frame.
  expect(root.scrollTop).toBe(700);
  await rerender(
    <Letter document={nodes} externalImages={{ accountId: 'work', sender: 'anna@example.com' }} />,
  );
  // The 200 px from before plus 50 for the picture. The 900 px that the letter gave itself don't
  // count.
  await expect.poll(() => mailFrame().clientHeight).toBe(250);
});

test('a letter wider than the pane scrolls in its frame, which has room for the scroll bar', async () => {
  await render(
    <Letter
      document={[{ tag: 'div', children: ['Широкое'], attributes: { style: 'width:900px;height:100px' } }]}
    />,
  );
  await vi.waitUntil(() => mailFrame().clientHeight >= 100);
  const root = shownLetter().documentElement;
  expect(getComputedStyle(root).overflowX).toBe('auto');
  // `clientHeight` leaves out the scroll bar, so the content keeps its full 100 px whether or not
  // the bar takes up room.
  expect(root.clientHeight).toBe(100);
  const pane = document.querySelector('.reader-content');
  // Equal widths mean that the pane itself has nothing to scroll sideways.
  expect(pane?.scrollWidth).toBe(pane?.clientWidth);
});

test("a letter without its own font gets the program's, although its frame may load nothing", async () => {
  await render(<Letter document={[paragraph('Привет, Ada')]} />);
  await shown('Привет');
  await vi.waitUntil(() => shownLetter().fonts.size > 0);
  const families = [...shownLetter().fonts].map(({ family, status }) => `${family} ${status}`);
  // The set joins the several faces of the font into one entry, and a face that had not loaded
  // would add another.
  expect(new Set(families)).toEqual(new Set(['Inter Variable loaded']));
  expect(shownLetter().defaultView?.getComputedStyle(shownLetter().body).fontFamily).toContain(
    '"Inter Variable"',
  );
});

test('a newsletter made for a wider window fits, and large text keeps its line spacing', async () => {
  // The outer table takes the width of the pane, and the inner one asks for 700 px where there are
  // only 500.
  const sheet = (width: string, children: MailDocumentNode[]): MailDocumentNode => ({
    tag: 'table',
    attributes: { width },
    children: [{ tag: 'tr', children: [{ tag: 'td', children }] }],
  });
  const title: MailDocumentNode = {
    tag: 'h1',
    attributes: { style: 'font-size:60px;margin:0' },
    children: ['Что смотреть в этом месяце'],
  };
  await render(<Letter document={[sheet('100%', [sheet('700', [title])])]} />);
  await shown('Что смотреть');
  await vi.waitUntil(() => shownLetter().body.scrollWidth <= 500);
  // 120 px is the height of two lines of this size with no space between them.
  expect(shownLetter().querySelector('h1')?.clientHeight).toBeGreaterThan(2 * 60);
});

test('a search marks visible hits, even across paragraphs, and jumps to the first', async () => {
  // The hidden part contains the whole phrase and must not count as a hit. The tall one pushes the
  // visible hit, split over two paragraphs, out of the pane.
  const nodes: MailDocumentNode[] = [
    { tag: 'div', children: ['смета готова'], attributes: { style: 'display:none' } },
    { tag: 'div', children: [], attributes: { style: 'height:2000px' } },
    paragraph('Пришла смета'),
    paragraph('готова к печати'),
  ];
  const { rerender } = await render(<Letter document={nodes} searchQuery="СМЕТА готова" />);
  await page.getByRole('button', { name: 'К совпадению' }).click();
  const hits = [
    ...((letterFrame().contentWindow as typeof window).CSS.highlights.get('mail-search-hit') ?? []),
  ];
  // A range joins the text of its nodes without a space, so this string proves a single hit across
  // both paragraphs.
  expect(hits.map(String)).toEqual(['сметаготова']);
  // The hit lies below 2000 px of empty space, so the pane can only get this far by jumping to it.
  await expect.poll(() => document.querySelector('.reader-content')?.scrollTop).toBeGreaterThan(1500);

  await rerender(<Letter document={nodes} searchQuery="спрятано" />);
  await expect.element(page.getByRole('button', { name: 'К совпадению' })).not.toBeInTheDocument();
});

test('the keys of the page work while the focus is in a letter', async () => {
  await render(<Letter document={[paragraph('Текст')]} />);
  await shown('Текст');
  const taken: string[] = [];
  const watch = (event: KeyboardEvent) => taken.push(`${event.key} ${event.target === mailFrame()}`);
  document.addEventListener('keydown', watch);
  // The event is created in the letter's document, from which it can't bubble into the page. What
  // the page receives must have been passed on.
  const press = (key: string, more: KeyboardEventInit = {}) =>
    shownLetter().body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...more }));
  mailFrame().focus();
  press('ArrowRight');
  press('a');
  press('f', { ctrlKey: true });
  shownLetter().getSelection()?.selectAllChildren(shownLetter().body);
  press('ArrowRight');
  press('=');
  // The first arrow arrives as an event on the frame, while Ctrl+F and "=" arrive with another
  // target. The plain "a" is not passed on, and neither is the second arrow, pressed while text is
  // selected.
  await expect.poll(() => taken).toEqual(['ArrowRight true', 'f false', '= false']);
  document.removeEventListener('keydown', watch);
});

test('when its frame gets the focus back, the letter gets the keys again', async () => {
  await render(<Letter document={[paragraph('Письмо')]} />);
  await shown('Письмо');
  mailFrame().focus();
  // Focusing the frame element in the page is not enough: the document inside must have the focus
  // to receive keys.
  await expect.poll(() => shownLetter().hasFocus()).toBe(true);
});

test('a picture that arrives before its letter is drawn appears with it', async () => {
  // Without a prepared frame the letter has to wait for a new one to load, while the picture is
  // there at once.
  for (const prepared of document.querySelectorAll('iframe')) prepared.remove();
  Object.assign(window, { velmora: { loadExternalMailImage: async () => PICTURE } });
  const source = { accountId: 'work', sender: 'anna@example.com' };
  await render(<Letter document={[remote('a')]} externalImages={source} />);
  await vi.waitUntil(() => shownLetter()?.images.length === 1);
});

test('each picture from the network is requested once, and only real pictures are shown', async () => {
  // Stands for three outcomes: "a" gives a picture, "b" only another network address, and "c"
  // fails.
  const loadExternalMailImage = vi.fn(async ({ url }: { url: string }) => {
    if (url.endsWith('c')) throw new Error('нет');
    return url.endsWith('b') ? 'https://example.com/b.png' : PICTURE;
  });
  Object.assign(window, { velmora: { loadExternalMailImage } });
  const nodes = [remote('a'), remote('b'), remote('c'), { tag: 'p', children: [remote('a')] }];
  const { rerender } = await render(<Letter document={nodes} />);
  await shown('a');
  expect(loadExternalMailImage).not.toHaveBeenCalled();

  const source = { accountId: 'work', sender: 'anna@example.com' };
  await rerender(<Letter document={nodes} externalImages={source} />);
  // Both places of "a" are filled by a single request.
  await vi.waitUntil(() => shownLetter().images.length === 2);
  // An equal source in a new object must not start the requests again.
  await rerender(<Letter document={nodes} externalImages={{ ...source }} />);
  // The refused and the failed picture keep their alternative text.
  expect(shownLetter().body.textContent).toBe('bc');
  expect(loadExternalMailImage.mock.calls.map(([{ url }]) => url.at(-1))).toEqual(['a', 'b', 'c']);

  // Withdrawing the permission also removes the pictures already shown.
  await rerender(<Letter document={nodes} />);
  await vi.waitUntil(() => shownLetter().images.length === 0);
});

// An undefined `paper` means that the letter stays on the dark page, without the attribute.
test.each([
  { name: 'without colours lies on the dark page', nodes: [paragraph('Текст')], paper: undefined },
  {
    name: 'with black text gets white paper',
    nodes: [{ tag: 'p', children: ['Текст'], attributes: { style: 'color:#000' } }],
    paper: 'light',
  },
  {
    name: 'with text of no colour on a white table gets white paper',
    nodes: [{ tag: 'div', children: ['Текст'], attributes: { style: 'background:#fff' } }],
    paper: 'light',
  },
  {
    name: 'made for dark screens stays dark',
    nodes: [{ tag: 'div', children: ['Текст'], attributes: { style: 'background:#111;color:#eee' } }],
    paper: undefined,
  },
])('in a dark theme a letter $name', async ({ nodes, paper }) => {
  document.documentElement.dataset.theme = 'dark';
  document.documentElement.dataset.appearanceTheme = 'dark';
  await render(<Letter document={nodes as MailDocumentNode[]} />);
  await shown('Текст');
  expect(letterFrame().dataset.paper).toBe(paper);
  // Nothing is rendered again here, so the letter has to notice the change of theme itself and
  // drop the paper.
  document.documentElement.dataset.theme = 'light';
  await vi.waitUntil(() => letterFrame().dataset.paper === undefined);
});
