/*
 * Tests the letter editor in a real browser, with its focus, caret, clipboard and layout. Each
 * test opens an editor on a draft, acts through keys, clicks or dispatched events, and compares
 * the blocks or the text of the draft. Edits go from the editor through the letter body into the
 * session, which renders the editor again. A letter without a document is plain text; one with
 * blocks also has a text form, in which blocks are parted by an empty line. A test that opens a
 * second editor removes the first, because fields are found by name in the whole page.
 */
import { useSyncExternalStore } from 'react';
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { cleanup, render } from 'vitest-browser-react';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { expectAccessible } from '../../testing/expect-accessible.ts';
import { ComposeSession } from '../compose-session.ts';
import { createLetterBody, type LetterBodyActions } from '../letter-body.ts';
import { ComposeEditor } from './compose-editor.tsx';

function Letter({ session, body }: { session: ComposeSession; body: LetterBodyActions }) {
  // The subscription closes the circle: an edit changes the session, and the new draft comes back
  // as props. The error is rendered as text, so that a test can look for the message.
  const { draft, error } = useSyncExternalStore(session.subscribe, session.get);
  return (
    <>
      <ComposeEditor
        text={draft.text}
        document={draft.bodyDocument}
        disabled={false}
        isHidden={false}
        onTextChange={body.changeText}
        onDocumentChange={body.changeDocument}
        onCaret={body.reportCaret}
        onLimit={body.reportBlockLimit}
        onExcess={body.reportExcess}
        onUndo={body.undo}
        onRedo={body.redo}
      />
      {error}
    </>
  );
}

function paste(data: Record<string, string>): void {
  const clipboardData = new DataTransfer();
  for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text);
  // A dispatched paste event inserts nothing by itself, so text that appears was put there by the
  // editor. It goes to the focused element, so a field must have the focus first.
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  document.activeElement?.dispatchEvent(event);
}

/** Opens an editor over a real letter that is never saved. */
async function openEditor({ text = '', blocks }: { text?: string; blocks?: ComposeBlock[] } = {}) {
  // Spreading undefined adds nothing, so without blocks the draft has no bodyDocument key and the
  // letter starts as plain text.
  const draft = {
    ...{ accountId: '', to: '', cc: '', bcc: '', subject: '', text, attachments: [] },
    ...(blocks && { bodyDocument: { blocks } }),
  };
  // The clock stays at 0, and `after` drops the callback it is given and returns an empty
  // function. So nothing that the session puts off through it runs during a test.
  const session = new ComposeSession(draft, undefined, {
    now: () => 0,
    after: () => () => {},
    bridge: () => ({ saveDraft: vi.fn(), getSharedDraft: vi.fn() }),
    sharesDrafts: () => false,
    isSignedIn: () => true,
  });
  // With a clock that stands still, all typing is one step of undo.
  const body = createLetterBody(session, () => 0);
  await render(<Letter session={session} body={body} />);
  // These are functions, not values, so that each call reads the draft as it is at that moment and
  // expect.poll can repeat the call until it matches.
  return { blocks: () => session.get().draft.bodyDocument?.blocks, text: () => session.get().draft.text };
}

/**
 * Without exact, a name also matches as a part of a longer one, such as «Пункт 1» in «Пункт 10».
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
/** Presses the left button at a place in the window, which may lie beside all fields. */
async function pressAt(x: number, y: number): Promise<void> {
  // elementFromPoint gives null for a point outside the window; the editor itself then takes the
  // press.
  const target = document.elementFromPoint(x, y) ?? document.querySelector('.compose-editor');
  const press = { clientX: x, clientY: y, bubbles: true, cancelable: true };
  // A dispatched press moves neither the focus nor the caret by itself, so a caret that moves was
  // moved by the editor's own handler.
  target?.dispatchEvent(new MouseEvent('mousedown', { buttons: 1, ...press }));
  target?.dispatchEvent(new MouseEvent('mouseup', press));
}

/**
 * A locator is looked up anew at each use, so it can be made before a menu exists.
 */
const menu = page.getByRole('listbox', { name: 'Блоки письма' });
const paragraph = (text: string) => ({ type: 'paragraph', text }) as const;

test('a slash and a word put a block in the place of their line', async () => {
  const letter = await openEditor();
  await field('Текст письма').click();
  // A slash directly after a word is ordinary text and opens no menu.
  await userEvent.keyboard('раз/');
  await expect.element(menu).not.toBeInTheDocument();
  // Spaces before the slash don't matter. Only the line with the slash becomes the block; «раз/»
  // above it stays a paragraph.
  await userEvent.keyboard('{Enter}  /зачерк');
  await expect.element(page.getByRole('option')).toHaveTextContent('Зачёркнутый текст');
  await userEvent.keyboard('{Enter}');
  await expect.element(field('Зачёркнутый текст')).toHaveFocus();
  expect(letter.blocks()).toEqual([paragraph('раз/'), { type: 'strike', text: '' }]);

  // The slash after «два » opens no menu either, so the first Enter starts a new paragraph. The
  // slash at its start does, and the table takes the place of that paragraph.
  await userEvent.keyboard('два /{Enter}/табл');
  await userEvent.keyboard('{Enter}');
  await expect.element(field('Заголовок столбца 1')).toHaveFocus();
  expect(letter.blocks()?.slice(1)).toEqual([
    { type: 'strike', text: 'два /' },
    {
      type: 'table',
      rows: [
        ['', ''],
        ['', ''],
      ],
    },
  ]);
});

test('in a reply, the first block is added below the text, which stays one paragraph', async () => {
  const text = 'Да\n\nГлеб:\n> раз\n\nконец';
  const letter = await openEditor({ text });
  // The click puts the caret near the top of the text, which shows that the new block goes below
  // the whole text and doesn't split it at the caret.
  await field('Текст письма').click({ position: { x: 2, y: 4 } });
  await page.getByRole('button', { name: 'Добавить блок' }).click();
  await page.getByRole('option', { name: 'Заметка' }).click();
  await userEvent.keyboard('важно');
  expect(letter.blocks()).toEqual([paragraph(text), { type: 'callout', text: 'важно' }]);

  // The text is now the first of two blocks, so the divider goes between it and the callout, not
  // to the end.
  await field('Текст письма').click();
  await page.getByRole('button', { name: 'Добавить блок' }).click();
  await page.getByRole('option', { name: 'Разделитель' }).click();
  expect(letter.blocks()?.map(({ type }) => type)).toEqual(['paragraph', 'divider', 'callout']);
});

test('the block menu works with the keyboard alone, and closes when it is left', async () => {
  const letter = await openEditor({ text: 'Привет' });
  await page.getByRole('button', { name: 'Добавить блок' }).click();
  // Up from the first option wraps around to the last row of the table.
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('Заголовок 6');
  await expectAccessible();
  await userEvent.keyboard('{Escape}');
  await expect.element(menu).not.toBeInTheDocument();
  // Escape has returned the focus to the button, so Enter opens the menu again. Down then moves
  // from «Текст» to «Заголовок 1».
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}');
  await expect.element(field('Заголовок 1')).toHaveFocus();
  expect(letter.blocks()).toEqual([paragraph('Привет'), { type: 'heading1', text: '' }]);

  // No row contains this word, so the menu shows a message and stays open. It closes once Home
  // takes the caret away from the typed word.
  await userEvent.keyboard('/зззз');
  await expect.element(page.getByText('Блоки не найдены')).toBeVisible();
  await userEvent.keyboard('{Home}');
  await expect.element(menu).not.toBeInTheDocument();
});

test('Enter, Backspace and the arrows work across blocks as in one running text', async () => {
  const letter = await openEditor({ blocks: [paragraph('одиндва'), { type: 'heading2', text: 'Итог' }] });
  await field('Текст письма').click();
  // Four steps from the start put the caret between «один» and «два», where Enter splits the
  // paragraph.
  await userEvent.keyboard('{Home}{ArrowRight>4/}{Enter}');
  expect(letter.blocks()?.slice(0, 2)).toEqual([paragraph('один'), paragraph('два')]);
  // Enter makes an empty paragraph, and Ctrl+Backspace removes only that, not the word before it.
  // The «!» therefore follows «два», and Ctrl+Right at the end of the text goes on to the heading.
  await userEvent.keyboard('{End}{Enter}{Control>}{Backspace}{/Control}!{Control>}{ArrowRight}{/Control}');
  await expect.element(field('Заголовок 2')).toHaveFocus();
  await userEvent.keyboard('{Control>}{Home}{End}{/Control}{Enter}конец');
  expect(letter.text()).toBe('один\n\nдва!\n\nИтог\n\nконец');
});

test('Enter leaves a block from its first field and breaks the line in the others', async () => {
  const letter = await openEditor({ blocks: [{ type: 'bulleted-list', items: ['свет', 'звук'] }] });
  await field('Пункт 2').click();
  // The second item isn't the first field of its block, so Enter breaks the line in it. The slash
  // then stands at the start of a line but still opens no menu.
  await userEvent.keyboard('{End}{Enter}/фон');
  await expect.element(menu).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Добавить пункт' }).click();
  await expect.element(field('Пункт 3')).toHaveFocus();
  await page.getByRole('button', { name: 'Удалить пункт 3' }).click();
  await field('Пункт 1').click();
  // Ctrl+Enter breaks the line even in the first field, where Enter alone leaves the list and
  // starts a paragraph below it.
  await userEvent.keyboard('{End}{Control>}{Enter}{/Control}тень{Enter}конец');
  const items = ['свет\nтень', 'звук\n/фон'];
  expect(letter.blocks()).toEqual([{ type: 'bulleted-list', items }, paragraph('конец')]);

  // Backspace at the start of the paragraph joins it to the last item of the list, so «конец»
  // follows «/фон» and the comma typed between them.
  await userEvent.keyboard('{Home}{Backspace}, ');
  expect(letter.text()).toBe('- свет\nтень\n- звук\n/фон, конец');
});

test('a double click removes only one item', async () => {
  const letter = await openEditor({ blocks: [{ type: 'numbered-list', items: ['раз', 'два', 'три'] }] });
  // After the first click the list has moved up, and the second click falls where the next item's
  // button may now be. It must not remove «два» as well.
  await page.getByRole('button', { name: 'Удалить пункт 1' }).dblClick();
  expect(letter.blocks()).toEqual([{ type: 'numbered-list', items: ['два', 'три'] }]);
});

test('the arrows go through a table row by row and stop at its end', async () => {
  const rows = [
    ['a', 'b'],
    ['c', 'd'],
  ];
  const letter = await openEditor({ blocks: [{ type: 'table', rows }] });
  await field('Заголовок столбца 2').click();
  // Down keeps to the column. The next field in the order of the page would be the first cell of
  // row 2.
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(field('Строка 2, столбец 2')).toHaveFocus();
  // There is nothing below the last row, and the key must not add a row or a block.
  await userEvent.keyboard('{End}{ArrowDown}');
  expect(letter.blocks()).toEqual([{ type: 'table', rows }]);
});

test('Tab skips the delete buttons, so that a typed space presses none', async () => {
  const { blocks } = await openEditor({
    blocks: [
      paragraph(''),
      { type: 'columns', items: ['', '', ''] },
      { type: 'bulleted-list', items: ['', ''] },
    ],
  });
  await field('Текст письма').click();
  // Each pair of letters has a space between them. If Tab stopped at a delete button, that space
  // would press it, and a column would be gone.
  await userEvent.keyboard('а а{Tab}б б{Tab}в в{Tab}г г');
  await field('Пункт 1').click();
  await userEvent.keyboard('д д{Tab}е е');
  expect(blocks()).toEqual([
    paragraph('а а'),
    { type: 'columns', items: ['б б', 'в в', 'г г'] },
    { type: 'bulleted-list', items: ['д д', 'е е'] },
  ]);
});

test('pasted lines become list items without their old marks', async () => {
  const letter = await openEditor({ blocks: [{ type: 'bulleted-list', items: ['до после'] }] });
  await field('Пункт 1').click();
  await userEvent.keyboard('{Home}{ArrowRight>3/}');
  // The caret stands between «до » and «после». The first line joins the text before it and the
  // last line the text after it. The marks are dropped, the final line break makes no third item,
  // and the caret ends up behind «два», where the comma goes.
  paste({ 'text/plain': '•\tодин\r\n•\tдва\r\n' });
  await userEvent.keyboard(',');
  expect(letter.blocks()).toEqual([{ type: 'bulleted-list', items: ['до один', 'два,после'] }]);
});

test('a selection across blocks, made with keys or mouse, can be cut, pasted and typed over', async () => {
  const letter = await openEditor({
    blocks: [paragraph('один'), { type: 'bulleted-list', items: ['два', 'три'] }, paragraph('четыре')],
  });
  await field('Текст письма').click();
  // The selection runs from behind «од» to behind the «т» of «три». Cutting it takes «ин», the
  // item «два» and the «т», and the two remaining ends join as «одри».
  await userEvent.keyboard(
    '{Home}{ArrowRight>2/}{Shift>}{ArrowDown>2/}{ArrowRight}{/Shift}{Control>}x{/Control}',
  );
  expect(letter.text()).toBe('одри\n\nчетыре');
  // The cut pieces keep their form: «ин» continues the paragraph at the caret, and the two items
  // come back as a list.
  await userEvent.keyboard('{ArrowDown}{End}{Control>}v{/Control}');
  await expect.poll(letter.text).toBe('одри\n\nчетыреин\n\n- два\n- т');

  // The event lies one pixel inside the left edge, and so before the first letter. In `buttons`, 1
  // means that the left button is held and 0 that none is.
  const drag = (name: string, type: string, buttons: number) => {
    const element = field(name).element();
    const { left, top } = element.getBoundingClientRect();
    const place = { clientX: left + 1, clientY: top + 8, buttons, bubbles: true };
    element.dispatchEvent(new MouseEvent(type, place));
  };
  // The drag selects from the start of the first block to the start of item «т». Typing replaces
  // all of it, which leaves «!т».
  drag('Текст письма', 'mousedown', 1);
  drag('Пункт 2', 'mousemove', 1);
  drag('Пункт 2', 'mouseup', 0);
  await userEvent.keyboard('!');
  expect(letter.text()).toBe('!т');
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  expect(letter.text()).toBe('');
  // Two undos take back two steps: the deletion of the whole letter and the «!» typed over the
  // selection.
  await userEvent.keyboard('{Control>}zz{/Control}');
  expect(letter.text()).toBe('одри\n\nчетыреин\n\n- два\n- т');

  // Deleting by word and Shift+Delete must also take the whole selection. Shift+Delete cuts, so
  // Shift+Insert can bring the letter back.
  await userEvent.keyboard('{Control>}a{/Control}{Control>}{Backspace}{/Control}');
  expect(letter.text()).toBe('');
  await userEvent.keyboard('{Control>}z{/Control}{Control>}a{/Control}{Shift>}{Delete}{/Shift}');
  expect(letter.text()).toBe('');
  await userEvent.keyboard('{Shift>}{Insert}{/Shift}');
  await expect.poll(letter.text).toBe('одри\n\nчетыреин\n\n- два\n- т');
});

test('text from a web page or a spreadsheet keeps its form only in a letter with blocks', async () => {
  const table = { 'text/plain': 'Свет\t12', 'text/html': '<table><tr><td>Свет<td>12</table>' };
  const plain = await openEditor();
  await field('Текст письма').click();
  // Plain text stays plain: the pasted table must not turn the letter into one with blocks.
  paste(table);
  expect(plain.blocks()).toBeUndefined();
  await cleanup();

  const letter = await openEditor({ blocks: [paragraph('Смета: ')] });
  await field('Текст письма').click();
  await userEvent.keyboard('{End}');
  // The meta and style elements around the table must leave no text in the letter.
  paste({ ...table, 'text/html': `<meta charset="utf-8"><style>td {}</style>${table['text/html']}` });
  // After pasting, the caret is in the paragraph below the table.
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(field('Заголовок столбца 1')).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  // The four cells are laid over the table from its second heading on. «12» gives way to «14», and
  // the table grows by one column and one row, whose first cell is empty.
  paste({ 'text/plain': '14\t15\r\n16\t17\r\n' });
  const rows = [
    ['Свет', '14', '15'],
    ['', '16', '17'],
  ];
  await expect.poll(letter.blocks).toEqual([paragraph('Смета: '), { type: 'table', rows }, paragraph('')]);
  // The button is disabled after the last row that it may delete, and the focus returns to the table.
  await page.getByRole('button', { name: 'Удалить последнюю строку' }).click();
  // With row 2 gone, the third heading is the last field of the table.
  await expect.element(field('Заголовок столбца 3')).toHaveFocus();

  // Down leads to the empty paragraph below the table, which the pasted blocks then replace.
  await userEvent.keyboard('{ArrowDown}');
  // The markup holds several traps. The bold wrapper has normal weight, a line break in the source
  // is only a space while a br is a real one, and an inner list becomes a line of its parent item.
  // A paragraph that is only a link becomes a link block, but a link within a sentence stays text
  // with its address. The last two paragraphs are list items whose marks are plain text.
  paste({
    'text/plain': 'План…',
    'text/html': `<b style="font-weight:normal"><h2>План <i>залов</i></h2><div>Сначала<br>свет, <a href="https://a.example">потом</a>
      звук</div><ol><li><p>раз</p><li>два<ul><li>три</ul></ol><p><a href="https://b.example/x">Схема</a></p></b>
      ${['1.', '2)'].map((mark) => `<p class=MsoListParagraph><span style='mso-list:Ignore'>${mark}&nbsp;</span>Слово<o:p></o:p></p>`).join('')}`,
  });
  await expect
    .poll(() => letter.blocks()?.slice(2))
    .toEqual([
      { type: 'heading2', text: 'План залов' },
      paragraph('Сначала\nсвет, потом <https://a.example> звук'),
      { type: 'numbered-list', items: ['раз', 'два\n• три'] },
      { type: 'link', text: 'Схема', url: 'https://b.example/x' },
      { type: 'numbered-list', items: ['Слово', 'Слово'] },
    ]);
});

test('a list pasted into a sentence keeps its numbers, and a pasted heading or cell joins the sentence', async () => {
  const letter = await openEditor({ blocks: [paragraph('Нужно: сегодня')] });
  await field('Текст письма').click();
  // Seven steps lead behind «Нужно: ». The list splits the sentence there, and the caret goes to
  // the start of the second half.
  await userEvent.keyboard('{Home}{ArrowRight>7/}');
  paste({ 'text/html': '<ol><li>свет<li>звук</ol>' });
  await userEvent.keyboard('1 ');
  // A lone heading loses its type and joins the line. The space after «раз» exists only in the
  // plain text and is kept too.
  await navigator.clipboard.write([new ClipboardItem({ 'text/html': '<h2>раз</h2>', 'text/plain': 'раз ' })]);
  await userEvent.keyboard('{Control>}v{/Control}');
  // A spreadsheet copies a single cell as a table.
  paste({ 'text/html': '<table><tr><td>42</table>', 'text/plain': '42\r\n' });
  await expect
    .poll(letter.blocks)
    .toEqual([
      paragraph('Нужно: '),
      { type: 'numbered-list', items: ['свет', 'звук'] },
      paragraph('1 раз 42сегодня'),
    ]);
});

test('lines of program code pasted after a text keep their indents in a block of their own', async () => {
  const letter = await openEditor({ blocks: [paragraph('Итак:')] });
  await field('Текст письма').click();
  await userEvent.keyboard('{End}');
  // The indent of four spaces must survive, and the code must not run on from «Итак:». What is
  // typed next belongs below the code, not in it.
  paste({ 'text/html': '<pre>if a:\n    b = 2</pre>' });
  await userEvent.keyboard('Всё');
  await expect
    .poll(letter.blocks)
    .toEqual([paragraph('Итак:'), { type: 'code', text: 'if a:\n    b = 2' }, paragraph('Всё')]);
});

test('after a link or a table, writing continues below it, never in an address or a cell', async () => {
  const link: ComposeBlock = { type: 'link', text: 'Счёт', url: 'https://a.example/1' };
  const letter = await openEditor({ blocks: [paragraph('')] });
  await field('Текст письма').click();
  paste({ 'text/plain': 'Счёт', 'text/html': '<a href="https://a.example/1">Счёт</a>' });
  // The link has taken the place of the empty paragraph, and the caret is in its text, not in its
  // address.
  await expect.element(field('Текст ссылки')).toHaveFocus();
  // Enter starts a paragraph below the link. Two of the nine Backspaces remove «да»; the other
  // seven must leave both the paragraph and the link alone.
  await userEvent.keyboard('{Enter}да{Backspace>9/}нет');
  expect(letter.blocks()).toEqual([link, paragraph('нет')]);
  await page.getByRole('button', { name: 'Удалить блок «Текст»' }).click();
  await expect.element(field('Текст ссылки')).toHaveFocus();

  // A press far below the last block, which is a link, starts a paragraph there for the typed
  // text.
  await pressAt(5, 5000);
  await userEvent.keyboard('Спасибо');
  expect(letter.blocks()).toEqual([link, paragraph('Спасибо')]);
  // The string has thirteen characters, six more than «Спасибо», so the surplus Backspaces meet an
  // empty paragraph and must not reach the link.
  for (const _ of 'Спасибо и ещё') await userEvent.keyboard('{Backspace}');
  expect(letter.blocks()).toEqual([link, paragraph('')]);
});

test('text typed on a divider appears below it', async () => {
  const letter = await openEditor({ blocks: [paragraph('раз'), { type: 'divider' }] });
  await field('Текст письма').click();
  // A divider has no text to type into, but Tab still reaches it, and the letters start a
  // paragraph below.
  await userEvent.keyboard('{Tab}ok');
  expect(letter.text()).toBe('раз\n\n---\n\nok');
});

test("a click beside the text moves the caret to the nearest place, and ticking off a task doesn't move it", async () => {
  const letter = await openEditor({
    blocks: [paragraph('один'), { type: 'checklist', items: [{ text: 'два', checked: false }] }],
  });
  const { bottom, right } = field('Текст письма').element().getBoundingClientRect();
  // The point lies just under the right end of the first field, so the nearest place is behind
  // «один».
  await pressAt(right - 2, bottom + 3);
  await userEvent.keyboard('!');
  const { left, top } = field('Задача 1').element().getBoundingClientRect();
  // Three pixels to the left of the task's text, the nearest place is before «два».
  await pressAt(left - 3, top + 8);
  await userEvent.keyboard('?');
  await page.getByRole('checkbox').click();
  // The «-» lands directly behind the «?», which shows that the click on the checkbox left the
  // caret where it was.
  await userEvent.keyboard('-');
  expect(letter.text()).toBe('один!\n\n[x] ?-два');
  await cleanup();

  const plain = await openEditor({ text: 'раз' });
  await field('Текст письма').click();
  await pressAt(0, field('Текст письма').element().getBoundingClientRect().top - 4);
  await userEvent.keyboard('!');
  expect(plain.text()).toBe('!раз');
});

test('a dead key or an input method replaces a selection across blocks, but dropped text does not', async () => {
  const letter = await openEditor({ blocks: [paragraph('один'), paragraph('два'), paragraph('три')] });
  const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
  // Shows the accent as an unfinished composition first and then commits the finished letter in
  // its place, as a dead key does.
  const compose = async (text: string) => {
    await browser.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
    await browser.send('Input.insertText', { text });
  };
  await field('Текст письма').click();
  // Selects from behind «од» to the same place in the next paragraph, that is «ин» and «дв».
  await userEvent.keyboard('{Home}{ArrowRight>2/}{Shift>}{ArrowDown}{/Shift}');
  const data = new DataTransfer();
  data.setData('text/plain', '…');
  const last = page.getByRole('textbox').last().element();
  const { right, top } = last.getBoundingClientRect();
  const place = { clientX: right - 2, clientY: top + 8, bubbles: true, cancelable: true };
  // The drop falls at the end of the last field, outside the selection, so the selected text has
  // to stay.
  last.dispatchEvent(new DragEvent('drop', { dataTransfer: data, ...place }));
  await expect.poll(letter.text).toBe('один\n\nдва\n\nтри…');

  await field('Текст письма').click();
  await userEvent.keyboard('{Home}{ArrowRight>2/}{Shift>}{ArrowDown}{/Shift}');
  await compose('ó');
  // One undo takes back the composed letter together with the loss of the selection. One redo
  // repeats both and puts the caret behind «ó».
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(letter.text()).toBe('один\n\nдва\n\nтри…');
  await userEvent.keyboard('{Control>}y{/Control}!');
  expect(letter.text()).toBe('одó!а\n\nтри…');
  // This selection is made backwards, from the end of the last block to the start of the first, so
  // the composed letter replaces the whole text.
  await userEvent.keyboard('{ArrowDown}{End}{Shift>}{ArrowUp}{Home}{/Shift}');
  await compose('é');
  await userEvent.keyboard('!');
  expect(letter.text()).toBe('é!');
});

test('a pasted table keeps its columns, and line breaks within a cell', async () => {
  const html = `<table><tr><td rowspan=2>Зал<td colspan=2>Свет<tr><td>план<td>факт
    <tr><td>Малый<br>зал<td>1<td>2</table>`;
  // A cell that spans several places fills only the first of them. «Зал» leaves an empty cell
  // below it and «Свет» one to its right, so «план» and «факт» stay in their columns.
  const rows = [
    ['Зал', 'Свет', ''],
    ['', 'план', 'факт'],
    ['Малый\nзал', '1', '2'],
  ];
  const table = { 'text/plain': 'Зал\tСвет\nплан\tфакт\n"Малый\nзал"\t1\t2\n', 'text/html': html };
  // The same table is pasted twice: into a table of one cell, which grows to three by three, and
  // into an empty paragraph, which it replaces.
  const letter = await openEditor({ blocks: [paragraph(''), { type: 'table', rows: [['']] }] });
  await field('Заголовок столбца 1').click();
  paste(table);
  await expect.poll(() => letter.blocks()?.[1]).toEqual({ type: 'table', rows });
  await field('Текст письма').click();
  paste(table);
  await expect.poll(() => letter.blocks()?.[0]).toEqual({ type: 'table', rows });
  await cleanup();

  const plain = await openEditor();
  await field('Текст письма').click();
  paste(table);
  // Here tabs part the cells and line breaks the rows, so the break within «Малый зал» becomes a
  // space; otherwise it would read as a new row.
  expect(plain.text()).toBe('Зал\tСвет\t\n\tплан\tфакт\nМалый зал\t1\t2');
});

test('text that is too long is refused with a message, not cut off', async () => {
  const letter = await openEditor({ text: 'Да' });
  await field('Текст письма').click();
  await userEvent.keyboard('{End}');
  // With the two letters of «Да» the text would be 500,001 letters long. The paste is refused as a
  // whole, not filled up to the limit.
  await navigator.clipboard.writeText('я'.repeat(499_999));
  await userEvent.keyboard('{Control>}v{/Control}');
  await expect.element(page.getByText('Письмо слишком длинное.')).toBeVisible();
  expect(letter.text()).toBe('Да');
});

test('links in pasted text keep their addresses after their words', async () => {
  // This name hides the imported page within the test. The field helper still uses the import.
  const page = {
    'text/plain': 'Вот тут и тут\n\nотчёт, a.example и [1]. Пишите Анне',
    'text/html': `<p>Вот тут и <a href="https://a.example/x?a=$&amp;b">тут
      </a></p><p><a href="https://b.example">отчёт</a>, <a href="https://a.example/">a.example</a>
      и <sup><a href="https://a.example/#1">[1]</a></sup>. Пишите <a href="mailto:anna@a.example?subject=x">Анне</a></p>`,
  };
  const plain = await openEditor({ text: 'Да: ' });
  await field('Текст письма').click();
  paste(page);
  // An address follows its words in angle brackets. It is left out where the words already show it
  // and at the footnote mark, and a mail address loses its scheme and subject. The «$&» has to
  // arrive unchanged, although String.replace would read it in a replacement text as the match.
  const told =
    'Вот тут и тут <https://a.example/x?a=$&b>\n\nотчёт <https://b.example>, a.example и [1]. Пишите Анне <anna@a.example>';
  await expect.poll(plain.text).toBe(`Да: ${told}`);
  await cleanup();

  const letter = await openEditor({ blocks: [paragraph(''), { type: 'bulleted-list', items: [''] }] });
  await field('Текст письма').click();
  // With a heading in front, the paste brings more than running text, and the links in its
  // paragraphs must keep their addresses there too.
  paste({ ...page, 'text/html': `<h2>Итог</h2>${page['text/html']}` });
  await expect
    .poll(letter.text)
    .toContain('Вот тут и тут <https://a.example/x?a=$&b>\n\nотчёт <https://b.example>, a');
  await field('Пункт 1').click();
  paste(page);
  // In a list each pasted paragraph becomes an item, so the expected items are the two halves of
  // the same text.
  await expect
    .poll(() => letter.blocks()?.at(-1))
    .toEqual({ type: 'bulleted-list', items: told.split('\n\n') });
});

test('undo and redo work for blocks and plain text, and move the caret to the change', async () => {
  const letter = await openEditor({ text: 'до после' });
  await field('Текст письма').click();
  await userEvent.keyboard('{End}{Enter}/цит{Enter}');
  await userEvent.keyboard('слова');
  expect(letter.text()).toBe('до после\n\n> слова');
  // The first undo takes back the typed word and the second the choice of the block, which brings
  // back the line «/цит».
  await userEvent.keyboard('{Control>}z{/Control}{Control>}z{/Control}');
  expect(letter.text()).toBe('до после\n/цит');
  // Both shortcuts for redo are used, one for each step.
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}{Control>}y{/Control}');
  expect(letter.text()).toBe('до после\n\n> слова');
  await expect.element(field('Цитата')).toHaveFocus();

  await userEvent.keyboard('{Enter}да');
  paste({ 'text/html': '<ul><li>свет<li>звук</ul>' });
  // The paste is a step of its own although the clock stands still. One undo removes only the
  // list, and the «!» lands behind «да».
  await userEvent.keyboard('{Control>}z{/Control}!');
  expect(letter.text()).toBe('до после\n\n> слова\n\nда!');
});

test('an input method keeps its own Enter', async () => {
  const letter = await openEditor({ blocks: [paragraph('')] });
  await field('Текст письма').click();
  // The real type of `cdp()` would bring Node's global types into the page.
  const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
  await browser.send('Input.imeSetComposition', { text: '/か', selectionStart: 2, selectionEnd: 2 });
  // While isComposing is set, Enter belongs to the input method, so it must neither choose a block
  // nor start a paragraph.
  const composing = { key: 'Enter', isComposing: true, bubbles: true, cancelable: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', composing));
  expect(letter.blocks()).toEqual([paragraph('/か')]);
  await expect.element(menu).not.toBeInTheDocument();
});

test('a letter holds at most two hundred blocks, and a message says so', async () => {
  const letter = await openEditor({
    blocks: Array.from({ length: 200 }, (_, index) => paragraph(`${index}`)),
  });
  await field('Текст письма').click();
  // Enter would make block 201.
  await userEvent.keyboard('{End}{Enter}');
  await expect.element(page.getByText('В одном письме может быть не больше 200 блоков.')).toBeVisible();
  expect(letter.blocks()).toHaveLength(200);

  await userEvent.keyboard('{Control>}a{/Control}');
  // The heading and its 300 paragraphs are too many blocks. The paragraphs are joined into one,
  // parted by empty lines, so no text is lost and the heading keeps its type.
  paste({ 'text/html': `<h2>Договор</h2>${'<p>Пункт</p>'.repeat(300)}` });
  expect(letter.blocks()).toEqual([
    { type: 'heading2', text: 'Договор' },
    paragraph('Пункт\n\n'.repeat(300).trim()),
  ]);
});
