/*
 * Exercises the save control in a real browser page. The first test takes one control through a
 * rejected save, Escape and a successful save; the second keeps a save pending while the focus
 * moves away. Both find their elements through the shared locators below, which are resolved anew
 * on each use.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SaveSearchControl } from './save-search-control.tsx';

const trigger = page.getByRole('button', { name: 'Сохранить поиск' });
const field = page.getByLabelText('Название поиска');

test('a search can be saved with a name, a refused name can be edited, and Escape closes only the panel', async () => {
  const escapes = vi.fn();
  // Listens above the React root, so a call here would mean that the control let Escape through.
  document.addEventListener('keydown', escapes);
  const onSave = vi.fn<(name: string) => Promise<void>>();
  onSave.mockRejectedValueOnce(new Error('Поиск с таким названием уже существует.'));
  // The leading space is trimmed before the cut, so 80 of the 90 letters remain in the field.
  await render(<SaveSearchControl suggestedName={` ${'я'.repeat(90)}`} onSave={onSave} disabled={false} />);

  await trigger.click();
  await expect.element(field).toHaveFocus();
  await expect.element(field).toHaveValue('я'.repeat(80));
  // Typing replaces the 80 letters because the panel selects the whole name when it opens.
  await userEvent.keyboard('Счета{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Поиск с таким названием уже существует.');
  await expect.element(field).toHaveValue('Счета');

  // Enter has reached this listener too, so the count starts afresh before Escape.
  escapes.mockClear();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).not.toBeInTheDocument();
  await expect.element(trigger).toHaveFocus();
  expect(escapes).not.toHaveBeenCalled();

  await trigger.click();
  await userEvent.keyboard('Счета 2{Enter}');
  await expect.element(field).not.toBeInTheDocument();
  expect(onSave.mock.calls).toEqual([['Счета'], ['Счета 2']]);
});

test("a search saved late doesn't move the focus", async () => {
  const saved = Promise.withResolvers<void>();
  await render(
    <>
      <SaveSearchControl suggestedName="Счета" onSave={() => saved.promise} disabled={false} />
      <button type="button">Отправленные</button>
    </>,
  );
  await trigger.click();
  // Submits the suggested name unchanged; the promise stays pending until the click elsewhere is
  // done.
  await userEvent.keyboard('{Enter}');
  const elsewhere = page.getByRole('button', { name: 'Отправленные' });
  await elsewhere.click();
  saved.resolve();
  await expect.element(field).not.toBeInTheDocument();
  await expect.element(elsewhere).toHaveFocus();
});
