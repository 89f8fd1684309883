/*
 * Drives dialogs, menus, questions and notices with browser clicks and keys, and mostly checks
 * where the focus ends up. The small components recreate awkward moments: the focused control is
 * deleted, disabled or replaced, or another one appears under the pointer. Tests find elements by
 * their accessible names, so the titles and labels in these components must match those in the
 * tests.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { createPortal } from 'react-dom';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ProgressLine } from '../controls/progress-line.tsx';
import { confirmStep } from './confirm.tsx';
import { ContextMenu, type ContextMenuAnchor, contextMenuTriggerProps } from './context-menu.tsx';
import { Modal } from './modal.tsx';
import { usePlaceOverDialogs } from './over-dialogs.ts';

function Dialogs() {
  // The number of stacked dialogs: 0 for none, 1 for the first, 2 for both. Closing one goes back
  // by one.
  const [open, setOpen] = useState(0);
  const [menu, setMenu] = useState<ContextMenuAnchor>();
  return (
    <>
      <button type="button" onClick={() => setOpen(1)}>
        Открыть
      </button>
      {open > 0 && (
        <Modal title="Первый" onClose={() => setOpen(0)}>
          <input aria-label="Имя" />
          <button
            type="button"
            onClick={() => setOpen(2)}
            {...contextMenuTriggerProps((opener, x, y) => setMenu({ opener, x, y }))}
          >
            Дальше
          </button>
        </Modal>
      )}
      {open > 1 && (
        <Modal title="Второй" onClose={() => setOpen(1)}>
          <p>Текст</p>
          <button type="button">Готово</button>
        </Modal>
      )}
      {menu && (
        <ContextMenu
          {...menu}
          actions={[{ label: 'Изменить', icon: Pencil, run: () => {} }]}
          onDismiss={() => setMenu(undefined)}
        />
      )}
    </>
  );
}

/**
 * Pressing a row deletes the very button that has the focus.
 */
function Rows() {
  const [rows, setRows] = useState(['Анна', 'Борис', 'Вера', 'Глеб']);
  return (
    <Modal title="Люди" onClose={() => {}}>
      <ul>
        {rows.map((row) => (
          <li key={row}>
            <button type="button" onClick={() => setRows(rows.filter((other) => other !== row))}>
              {row}
            </button>
          </li>
        ))}
      </ul>
      <button type="button">Готово</button>
    </Modal>
  );
}

/**
 * Without `rules` the dialog is still loading and `Добавить` is disabled. Pressing `Готово`
 * throws, which exposes a key press that reaches it by mistake.
 */
function Rules({ rules }: { rules?: string[] }) {
  const footer = (
    <>
      <button type="button" disabled={!rules}>
        Добавить
      </button>
      <button type="button" onClick={() => expect.unreachable()}>
        Готово
      </button>
    </>
  );
  return (
    <Modal title="Правила" onClose={() => {}} footer={footer}>
      {!rules && <ProgressLine>Загружаем правила…</ProgressLine>}
      {rules?.map((rule) => (
        <button key={rule} type="button">
          {rule}
        </button>
      ))}
    </Modal>
  );
}

/**
 * One press removes the footer with the focused button and brings in the field, both in the same
 * rendering.
 */
function Steps() {
  const [isSecond, setSecond] = useState(false);
  const next = (
    <button type="button" onClick={() => setSecond(true)}>
      Добавить
    </button>
  );
  return (
    <Modal title="Правила" onClose={() => {}} footer={isSecond ? undefined : next}>
      {isSecond && <input aria-label="Отправитель" />}
    </Modal>
  );
}

/**
 * Disables the button that was just pressed until `work` resolves.
 */
function SlowAction({ work }: { work: () => Promise<unknown> }) {
  const [busy, setBusy] = useState(false);
  async function run() {
    setBusy(true);
    await work();
    setBusy(false);
  }
  return (
    <Modal title="Ответ" onClose={() => {}}>
      <button type="button">Назад</button>
      <button type="button" disabled={busy} onClick={run}>
        Принять
      </button>
    </Modal>
  );
}

/**
 * The list shows only while the address has the focus. Pressing on the password therefore removes
 * the list above it, and the field can move before the button is released. A text ending in `!` in
 * either field takes the password field away.
 */
function Form() {
  const [offers, setOffers] = useState(false);
  const [isDone, setDone] = useState(false);
  return (
    <Modal title="Вход" onClose={() => {}}>
      <input
        aria-label="Адрес"
        onFocus={() => setOffers(true)}
        onBlur={() => setOffers(false)}
        onChange={({ target }) => setDone(target.value.endsWith('!'))}
      />
      {offers && <ul>Известные адреса</ul>}
      {!isDone && (
        <input aria-label="Пароль" onChange={({ target }) => setDone(target.value.endsWith('!'))} />
      )}
      <button type="button">Удалить</button>
    </Modal>
  );
}

const dialog = (name: string) => page.getByRole('dialog', { name });
const button = (name: string) => page.getByRole('button', { name });

// Escape closes one layer at a time, and `Dialogs` can stack two dialogs and a menu.
afterEach(() => userEvent.keyboard('{Escape}{Escape}{Escape}'));

test('Escape closes one dialog or menu at a time, and the focus returns to its earlier place', async () => {
  await render(<Dialogs />);
  // The second click of a double click lands beside the dialog.
  await button('Открыть').dblClick();
  await expect.element(page.getByLabelText('Имя')).toHaveFocus();

  await button('Дальше').click();
  await expect.element(button('Готово')).toHaveFocus();
  // The first Tab wraps from the last control to the cross, the second comes back to `Готово`.
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(button('Готово')).toHaveFocus();

  await userEvent.keyboard('{Escape}');
  await expect.element(dialog('Второй')).not.toBeInTheDocument();
  await expect.element(button('Дальше')).toHaveFocus();

  // The menu is drawn inside the first dialog, because its opener is there. The next Escape must
  // close the menu alone.
  await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  await expect.element(page.getByRole('menuitem', { name: 'Изменить' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  await expect.element(dialog('Первый')).toBeInTheDocument();

  await userEvent.keyboard('{Escape}');
  await expect.element(dialog('Первый')).not.toBeInTheDocument();
  await expect.element(button('Открыть')).toHaveFocus();
});

function Notice({ onPress }: { onPress: () => void }) {
  return createPortal(
    <button type="button" style={{ position: 'fixed', bottom: 0 }} onClick={onPress}>
      Вернуть
    </button>,
    usePlaceOverDialogs(),
  );
}

test('a notice can be clicked above a dialog and stays after the dialog closes', async () => {
  const onPress = vi.fn();
  await render(
    <>
      <Dialogs />
      <Notice onPress={onPress} />
    </>,
  );
  await button('Открыть').click();
  await button('Дальше').click();
  // Two dialogs are open here, so the click arrives only if the notice has moved into the upper
  // one.
  await button('Вернуть').click();
  // Each closing dialog takes the notice out of the page with it, and `usePlaceOverDialogs` has to
  // put it back.
  await userEvent.keyboard('{Escape}{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await button('Вернуть').click();
  expect(onPress).toHaveBeenCalledTimes(2);
});

test('a click outside a dialog closes it, but not a drag that ends there', async () => {
  const onClose = vi.fn();
  await render(
    <Modal title="Группа" onClose={onClose}>
      <input aria-label="Имя" />
    </Modal>,
  );
  const beside = page.elementLocator(document.body);
  // `Modal` closes on a mouse press directly on its backdrop. This press starts in the field, so
  // releasing it outside has no effect.
  await userEvent.dragAndDrop(page.getByLabelText('Имя'), beside, { targetPosition: { x: 3, y: 3 } });
  expect(onClose).not.toHaveBeenCalled();
  await beside.click({ position: { x: 3, y: 3 } });
  expect(onClose).toHaveBeenCalledOnce();
});

test('after deleting a row, the next one has the focus', async () => {
  await render(<Rows />);
  // Tab goes from `Анна` to `Борис`, and Enter deletes him. `Вера` moves up into his place.
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(button('Вера')).toHaveFocus();
  // This deletes `Глеб`, the last row. With no row after it, the focus goes back to the one
  // before.
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(button('Вера')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Анна')).toHaveFocus();
  // No row is left now, so the focus goes to the button after the list.
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Готово')).toHaveFocus();
});

test.each([
  { keys: '{Enter}', rules: ['В архив'], focused: 'В архив' },
  { keys: '{Enter}', rules: [], focused: 'Добавить' },
  { keys: '{Shift>}{Tab}{/Shift}', rules: ['В архив'], focused: 'Готово' },
])('after $keys during its loading, a dialog with $rules has the focus on $focused', async (example) => {
  const { rerender } = await render(<Rules />);
  // Enter must not press anything while the rules load. Shift+Tab is a deliberate move to
  // `Готово`, so the focus has to stay there when the rules arrive, while in the other examples it
  // goes to the first rule or, without rules, to `Добавить`.
  await userEvent.keyboard(example.keys);
  await rerender(<Rules rules={example.rules} />);
  await expect.element(button(example.focused)).toHaveFocus();
});

test('a form that replaces a list gets the focus', async () => {
  await render(<Steps />);
  await button('Добавить').click();
  await expect.element(page.getByLabelText('Отправитель')).toHaveFocus();
});

test('typed text goes only into the clicked field, even if that disappears', async () => {
  await render(<Form />);
  const [address, password] = [page.getByLabelText('Адрес'), page.getByLabelText('Пароль')];
  // Nothing was clicked yet, so this also shows that the dialog starts in its first field.
  await userEvent.keyboard('anna');
  await password.click();
  await userEvent.keyboard('secret');
  await expect.element(password).toHaveValue('secret');
  // The `!` removes the field in the middle of typing. The remaining letters must not land in the
  // address, nor may the focus jump to `Удалить`, where a typed space or Enter would press it.
  await userEvent.keyboard('!more');
  await expect.element(password).not.toBeInTheDocument();
  await expect.element(address).toHaveValue('anna');
  await expect.element(button('Удалить')).not.toHaveFocus();
});

test('a button keeps the focus if the second click of a double click finds it disabled', async () => {
  // The work is held open by hand, so the disabled state can be checked before it ends.
  const { promise: work, resolve } = Promise.withResolvers<void>();
  await render(<SlowAction work={() => work} />);
  // The first click disables the button, and the second one meets it in that state.
  await button('Принять').dblClick();
  await expect.element(button('Принять')).toBeDisabled();
  resolve();
  await expect.element(button('Принять')).toHaveFocus();
});

test('a button gets the focus back after its question was answered with no', async () => {
  // The button is still disabled when the question closes, as `busy` ends only after the answer.
  // The focus therefore can't return at once and has to wait until the button is enabled.
  await render(<SlowAction work={() => confirmStep('Принять?')} />);
  await button('Принять').click();
  await expect.element(button('Отмена')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Принять')).toHaveFocus();
});

test('a menu opened at the edge stays inside the window', async () => {
  const { baseElement } = await render(
    <ContextMenu
      x={window.innerWidth - 10}
      y={window.innerHeight - 10}
      opener={document.body}
      actions={[{ label: 'Изменить', icon: Pencil, run: () => {} }]}
      onDismiss={() => {}}
    />,
  );
  const box = baseElement.querySelector('.context-menu')?.getBoundingClientRect();
  // The menu is asked for 10 px from the corner and is pushed back until 8 px remain, the `MARGIN`
  // of the menu. A precision of 0 allows a difference of less than half a pixel.
  expect(box?.right).toBeCloseTo(window.innerWidth - 8, 0);
  expect(box?.bottom).toBeCloseTo(window.innerHeight - 8, 0);
});

test("a click in a letter's frame closes a menu", async () => {
  const onDismiss = vi.fn();
  await render(
    <>
      <iframe title="Письмо" srcDoc="Анна, доброе утро!" />
      <ContextMenu
        {...{ x: 0, y: 200, opener: document.body, onDismiss }}
        actions={[{ label: 'Изменить', icon: Pencil, run: () => {} }]}
      />
    </>,
  );
  await expect.element(page.getByRole('menuitem', { name: 'Изменить' })).toHaveFocus();
  // A press inside a frame sends no pointer event to the outer document, so this depends on
  // `whenFrameIsEntered`.
  await page.getByTitle('Письмо').click();
  await expect.poll(() => onDismiss).toHaveBeenCalled();
});

test('a warning before deleting is answered with its buttons, and Escape means no', async () => {
  // `confirmStep` splits the text after the question mark: the question becomes the title, the
  // rest a paragraph.
  const deleting = confirmStep('Удалить черновик? Его нельзя вернуть.', { confirm: 'Удалить' });
  await expect.element(dialog('Удалить черновик?')).toHaveTextContent('Его нельзя вернуть.');
  await button('Удалить').click();
  expect(await deleting).toBe(true);

  // Nothing follows the question mark here, so the whole text is the title.
  const closing = confirmStep('Закрыть без сохранения?');
  await expect.element(button('Отмена')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(await closing).toBe(false);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

/** A component whose two buttons appear at the same place. */
function ReplyInPlace({ onPress }: { onPress: (name: string) => void }) {
  const [isOpen, setOpen] = useState(false);
  const place = { position: 'fixed', top: 300, left: 300, width: 100 } as const;
  // Reports a press even if it changes nothing, so that an extra click shows up in the list.
  function press(name: string) {
    onPress(name);
    setOpen(name === 'Ответить');
  }
  return (
    <>
      <button type="button" style={place} onClick={() => press('Ответить')}>
        Ответить
      </button>
      {isOpen && (
        <Modal title="Письмо" onClose={() => setOpen(false)}>
          <button type="button" style={place} onClick={() => press('Сохранить')}>
            Сохранить
          </button>
        </Modal>
      )}
    </>
  );
}

test('the second click of a double click is ignored if the first has opened or closed a dialog', async () => {
  const presses: string[] = [];
  await render(<ReplyInPlace onPress={(name) => presses.push(name)} />);
  // The second click lands where `Сохранить` has just appeared. If it counted, the dialog would
  // close again.
  await button('Ответить').dblClick();
  await expect.element(dialog('Письмо')).toBeVisible();
  // Now it is the other way round: `Ответить` lies under the pointer once the dialog is gone, and
  // a second press would reopen it.
  await button('Сохранить').dblClick();
  await expect.element(dialog('Письмо')).not.toBeInTheDocument();
  expect(presses).toEqual(['Ответить', 'Сохранить']);
});

test('a key held down presses only the first focused button', async () => {
  const presses: string[] = [];
  await render(<ReplyInPlace onPress={(name) => presses.push(name)} />);
  button('Ответить').element().focus();
  // Holds Enter for five key-down events and then releases it. The repeats must not press the
  // button in the dialog that the first one opened.
  await userEvent.keyboard('{Enter>5/}');
  await expect.element(dialog('Письмо')).toBeVisible();
  button('Сохранить').element().focus();
  await userEvent.keyboard('{Enter>5/}');
  await expect.element(dialog('Письмо')).not.toBeInTheDocument();
  expect(presses).toEqual(['Ответить', 'Сохранить']);
});
