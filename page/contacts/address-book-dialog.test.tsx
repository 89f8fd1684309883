/*
 * Works the address book through the whole program in a browser, with a book in memory behind the
 * bridge. `open` answers reads and changes with the shared address book functions, and returns
 * `book` to look at the stored result and `elsewhere` to change it without the program's
 * knowledge. The tests cover edits that collide with another device, a very long list used by
 * keyboard, a folder rule made from a contact, and a locked book.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { AddressBookContact } from '../../shared/contacts/address-book.ts';
import { applyAddressBookChange, readAddressBook } from '../../shared/contacts/address-book.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { openProgram } from '../testing/open-program.tsx';
import { testAccount } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const syncOwner = 'u1';
const person = (number: number): AddressBookContact => ({
  id: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
  name: `Ж${String(number).padStart(4, '0')}`,
  email: `p${number}@a.ru`,
});
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });

/** Opens the shared address book. `elsewhere` changes it like another device. */
async function open(contacts: AddressBookContact[], served: Partial<DesktopBridge> = {}) {
  // A fixed size keeps the number of rows that fit the same on every run.
  await page.viewport(1000, 800);
  // The one stored book: changes from the program and from `elsewhere` both land in this object,
  // and `book` reads it back.
  const shared = { addressBook: { contacts, groups: [] } };
  const snapshot = {
    ...initialStateSnapshot,
    accounts: [testAccount],
    sync: { email: 'anna@example.test', connected: true, userId: syncOwner },
  };
  await openProgram([], {
    getState: async () => snapshot,
    // Cloned, so the program holds no reference into the stored book and can't notice a change by
    // `elsewhere` before it asks the bridge again.
    getAddressBook: async () => structuredClone(readAddressBook(shared)),
    mutateAddressBook: async (change) => structuredClone(applyAddressBookChange(shared, change)),
    ...served,
  });
  return {
    book: () => readAddressBook(shared),
    // `base` is the record as the other device last saw it. Without `contact` the change is a
    // deletion.
    elsewhere: (base: AddressBookContact, contact?: AddressBookContact) =>
      applyAddressBookChange(
        shared,
        contact
          ? { kind: 'save-contact', syncOwner, contact, base }
          : { kind: 'delete-contact', syncOwner, base },
      ),
  };
}

test("if two devices edit a contact, fields not edited here keep the other device's changes", async () => {
  const anna = person(1);
  const { book, elsewhere } = await open([anna]);
  await button('Адресная книга').click();
  await button('Редактировать p1@a.ru').click();
  await field('Имя').fill('Анна');
  // Differs from the original in name and address, while the form here edits the name alone. The
  // final record should therefore join the name typed here with the address from the other device.
  const changed = { ...anna, name: 'Аня', email: 'anna@a.ru' };
  // Must come after the form has opened, so that the form's save is based on a record that is no
  // longer current.
  elsewhere(anna, changed);
  await button('Сохранить контакт').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Ваши правки остались в форме.');
  await expect.element(button('Сохранить контакт')).toBeDisabled();
  await expect.element(button('Показать свежую версию')).toHaveFocus();
  // Presses the focused button. The next Enter follows without a Tab, so the focus must have moved
  // on to the next control by itself.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Сохранённая сейчас запись')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  // The address wasn't edited here, so the form has taken over the other device's value.
  await expect.element(field('Электронная почта')).toHaveValue('anna@a.ru');
  await button('Сохранить мои правки').click();
  await expect.element(page.getByText('Контакт сохранён')).toBeVisible();
  expect(book().contacts).toEqual([{ ...changed, name: 'Анна' }]);

  await button('Редактировать anna@a.ru').click();
  await field('Имя').fill('Анна Белова');
  // Deletes the contact while its form is open, so there is no record left to update and the edits
  // can only be saved as a new entry.
  elsewhere({ ...changed, name: 'Анна' });
  await userEvent.keyboard('{Enter}');
  await button('Показать свежую версию').click();
  await button('Сохранить как новую запись').click();
  await expect.element(page.getByText('Контакт сохранён')).toBeVisible();
  // The id of the new entry is left open, but the array must still hold exactly one contact.
  expect(book().contacts).toMatchObject([{ name: 'Анна Белова', email: 'anna@a.ru' }]);
});

test('three thousand contacts can be used by keyboard, for a group and for a letter', async () => {
  const { book } = await open(Array.from({ length: 3000 }, (_, index) => person(index)));
  await button('Адресная книга').click();
  await expect.element(field('Найти контакт')).toHaveFocus();
  await expect.element(button('Редактировать p0@a.ru')).toBeVisible();
  // With 3000 contacts in the book, fewer than 100 rows may be in the page, so the list must draw
  // just a part of them.
  expect(document.querySelectorAll('.entry-row').length).toBeLessThan(100);
  // Brings the end of the list into view, which must make the row of the last contact, number
  // 2999, appear.
  document.querySelector('.long-list > :last-child')?.scrollIntoView({ block: 'end' });
  await expect.element(button('Редактировать p2999@a.ru')).toBeVisible();

  await button('Группы').last().click();
  await button('Новая группа').click();
  await userEvent.keyboard('Соседи{Tab}');
  // Enter in the search doesn't save.
  await userEvent.keyboard('ж299{Enter}{Tab} {ArrowDown}{ArrowDown} ');
  // The search leaves Ж2990 to Ж2999, since number 299 is padded to Ж0299. Space ticks the first
  // row, two arrows move past the second, and Space ticks the third: 2990 and 2992.
  await expect.element(page.getByText('Контакты в группе · 2 из 100')).toBeVisible();
  await button('Сохранить группу').click();
  await expect.element(page.getByText('Группа сохранена')).toBeVisible();
  expect(book().groups).toMatchObject([{ name: 'Соседи', contactIds: [person(2990).id, person(2992).id] }]);
  await button('Готово').click();

  await button(/^Написать/).click();
  await button('Выбрать получателей из адресной книги').click();
  // The at sign makes the search exact: p7 alone would also fit p70 or p700. The contact goes to
  // the default field, as the target is changed only afterwards.
  await userEvent.keyboard('p7@{Tab}{Enter}');
  await expect.element(page.getByText('Добавлено адресов · 1')).toBeVisible();
  await page.getByLabelText('Куда добавить').selectOptions('Скрытая копия');
  await button('Группы').last().click();
  await button('Добавить Соседи').click();
  // The second press finds both addresses in the letter already, so the field for hidden copies
  // must list each of them once.
  await button('Добавить Соседи').click();
  await expect.element(page.getByText('Эти адреса уже указаны в письме.')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('textbox', { name: 'Кому' })).toHaveValue('p7@a.ru');
  await expect
    .element(page.getByRole('textbox', { name: 'Скрытая копия' }))
    .toHaveValue('p2990@a.ru, p2992@a.ru');
});

test("a contact's letters can be moved to a folder with several spaces in its name", async () => {
  let rules: MailRule[] = [];
  await open([person(1)], {
    listFolders: async () => [{ path: 'Счета  2026', name: 'Счета  2026', specialUse: '' }],
    getMailRules: async () => rules,
    setMailRules: async (changed) => {
      rules = changed;
      return rules;
    },
  });
  await button('Адресная книга').click();
  await button('Редактировать p1@a.ru').click();
  // Picked with one space, because a browser collapses runs of spaces in the text of an option.
  await page.getByLabelText('Папка для входящих писем').selectOptions('Счета 2026');
  await button('Сохранить контакт').click();
  await expect.element(page.getByText('Контакт сохранён')).toBeVisible();
  // The rule has to keep both spaces of the folder's path; the collapsed text of the option
  // wouldn't match it.
  expect(rules).toMatchObject([{ from: 'p1@a.ru', destination: 'Счета  2026' }]);
});

test('a locked address book offers the settings that unlock it', async () => {
  const locked = Object.assign(new Error('locked'), { code: 'ADDRESS_BOOK_LOCKED' });
  // `served` is spread last in `open`, so this rejection takes the place of the working read.
  await open([], { getAddressBook: () => Promise.reject(locked) });
  await button('Адресная книга').click();
  await button('Открыть настройки доступа').click();
  await expect.element(page.getByRole('dialog', { name: 'Настройки' })).toBeVisible();
});
