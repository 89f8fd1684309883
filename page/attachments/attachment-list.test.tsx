/*
 * Tests the attachment list in a real browser, since several checks depend on layout and
 * scrolling. `show` renders it with callbacks that do nothing, except for `onZipSaved`, which is
 * watched. The tests cover packing all files, importing invitations, long file names and very long
 * lists.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { AttachmentList } from './attachment-list.tsx';

const message = { accountId: 'work', folder: 'INBOX', uid: 7, uidValidity: '1' };
/**
 * The content type is empty unless given, so such a file can be recognised only by its name.
 */
const file = (index: number, filename: string, contentType = '') => ({
  index,
  filename,
  contentType,
  size: 10,
});
const button = (name: string | RegExp) => page.getByRole('button', { name });
/**
 * Shared by all renders. The packing test waits for a count of exactly 1, so it needs a mock
 * without earlier calls.
 */
const onZipSaved = vi.fn();

async function show(files: ReturnType<typeof file>[]) {
  const ignore = () => {};
  await render(
    <AttachmentList
      message={message}
      attachments={files}
      available
      importing={false}
      onSave={ignore}
      onPreview={ignore}
      onImport={ignore}
      onZipSaved={onZipSaved}
    />,
  );
}

test('repeated clicks pack all files only once, and a failure is reported', async () => {
  const answers = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  const saveAttachmentsZip = vi.fn(() => answers[saveAttachmentsZip.mock.calls.length - 1]?.promise);
  Object.assign(window, { velmora: { saveAttachmentsZip } });
  await show([file(0, 'a.txt'), file(3, 'b.txt')]);
  const all = button('Скачать все').element() as HTMLButtonElement;
  // Clicks the element directly, twice in a row. A locator's click would wait for the button to be
  // enabled and so couldn't hit it again while packing.
  all.click();
  all.click();
  await expect.element(button('Готовим ZIP…')).toBeDisabled();
  // The files are named by their own `index`, not by their place in the list: the second one is
  // sent as 3, not 1.
  expect(saveAttachmentsZip.mock.calls).toEqual([[{ ...message, indices: [0, 3] }]]);
  answers[0]?.reject(new Error('На диске нет места.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('На диске нет места.');

  await button('Скачать все').click();
  // The second attempt succeeds, which must both report the saved file and remove the error of the
  // first.
  answers[1]?.resolve(true);
  await vi.waitUntil(() => onZipSaved.mock.calls.length === 1);
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('an invitation can be imported into the calendar, even its copy without a file name', async () => {
  Object.assign(window, { velmora: { importCalendarAttachment: vi.fn() } });
  // The first file counts as an invitation by its content type despite its plain name, the second
  // by its `.ics` ending despite an empty type. The third has neither and must get no import
  // button.
  await show([
    file(0, 'attachment', 'text/calendar; method=REQUEST'),
    file(1, 'встреча.ics'),
    file(2, 'a.txt'),
  ]);
  await expect.element(page.getByRole('heading')).toHaveTextContent('Вложения · 3');
  const imports = button(/^Импортировать/).elements();
  expect(imports.map((element) => element.ariaLabel)).toEqual([
    'Импортировать attachment в календарь',
    'Импортировать встреча.ics в календарь',
  ]);
});

test("the real end of a file name can't be pushed out of view", async () => {
  // The name is 195 characters long: 11 repeats of 17, plus the 8 of ".pdf.exe". The shortening
  // must happen before the ending, so that the file's real type stays readable.
  await show([file(0, `${'ШИРОКОЕ НАЗВАНИЕ '.repeat(11)}.pdf.exe`)]);
  const name = document.querySelector('.attachment-name') as HTMLElement;
  expect(name.textContent).toMatch(/^ШИРОКОЕ.*….*\.pdf\.exe$/);
  // Equal heights show that no line of the shortened name is cut off below the visible box.
  expect(name.scrollHeight).toBe(name.clientHeight);
});

test('of thousands of files only those in sight are drawn, and the others as soon as they are scrolled to', async () => {
  await show(Array.from({ length: 3000 }, (_, index) => file(index, `${index}.txt`)));
  // Counts the list items in the document. Staying below 300 of 3000, both at the top and after
  // the jump to the bottom, shows that rows aren't simply added up while scrolling.
  const drawn = () => document.querySelectorAll('li').length;
  await expect.element(button(/^0\.txt/)).toBeVisible();
  expect(drawn()).toBeLessThan(300);
  await expectAccessible();
  window.scrollTo({ top: document.documentElement.scrollHeight });
  await expect.element(button(/^2999\.txt/)).toBeInViewport();
  expect(drawn()).toBeLessThan(300);
});
