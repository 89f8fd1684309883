import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { ComposePreferences } from '../../shared/compose/compose-preferences.ts';
import type { DraftInput, PublicDraft } from '../../shared/compose/draft.ts';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { openProgram } from '../testing/open-program.tsx';
import { testAccount } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });

afterEach(() => {
  delete window.velmora;
});

const preferencesOf = (accountId: string): ComposePreferences => ({
  accountId,
  signature: '',
  templates: [{ id: '1', name: `Шаблон ${accountId}`, subject: '', text: 'Добрый день!' }],
  recipients: ['boris@example.org', 'vera@example.org'],
});

/** Opens a new letter in a program with two accounts. */
async function openComposer(served: Partial<DesktopBridge> = {}): Promise<void> {
  await page.viewport(1440, 900);
  localStorage.clear();
  await openProgram([], {
    getState: async () => ({
      ...initialStateSnapshot,
      accounts: [testAccount, { ...testAccount, id: 'b', email: 'studio@example.test' }],
    }),
    saveDraft: async (input: DraftInput) => ({ ...input, attachments: [] }) as unknown as PublicDraft,
    getComposePreferences: async (accountId) => preferencesOf(accountId),
    getSignatureSettings: async () => ({ templates: [], accounts: {}, groups: {}, revision: '' }),
    ...served,
  });
  await button(/^Написать/).click();
  await expect.element(field('Кому')).toHaveFocus();
}

test('text typed after an address pasted before others appears right after that address', async () => {
  await openComposer({});
  await userEvent.keyboard('anna@example.org{Home}');
  await navigator.clipboard.writeText('Глеб <gleb@example.org>');
  await userEvent.keyboard('{Control>}v{/Control}, ');
  await expect.element(field('Кому')).toHaveValue('gleb@example.org, anna@example.org');
});

test('Enter in the header sends the letter, and suggestions are never taken automatically', async () => {
  const sendMessage = vi.fn<DesktopBridge['sendMessage']>(() => new Promise(() => {}));
  await openComposer({ sendMessage });
  await userEvent.keyboard('{Enter}bo');
  await expect.element(page.getByRole('option', { name: 'boris@example.org' })).toBeVisible();
  await field('Тема').click();
  await expect.element(field('Тема')).toHaveFocus();
  await expect.element(field('Кому')).toHaveValue('bo');
  await field('Кому').click();
  // A key held down and a quick second press only take the suggestion; they must not send the letter.
  const haste = vi.spyOn(Event.prototype, 'timeStamp', 'get').mockReturnValue(1_000);
  await userEvent.keyboard('{ArrowDown}{Enter>5/}{Enter}');
  haste.mockRestore();
  await expect.element(field('Кому')).toHaveValue('boris@example.org');
  await userEvent.keyboard('; ');
  await expect.element(page.getByRole('listbox', { name: 'Известные адреса' })).not.toBeInTheDocument();
  await userEvent.keyboard('{Backspace}{Backspace}');
  expect(sendMessage).not.toHaveBeenCalled();
  await field('Тема').click();
  await userEvent.keyboard('План{Enter}');
  await vi.waitUntil(() => sendMessage.mock.calls.length === 1);
  expect(sendMessage.mock.calls[0]?.[0]).toMatchObject({ to: 'boris@example.org', subject: 'План' });
});

test('after a refusal, the misspelt address is selected, also among collapsed copies', async () => {
  await openComposer({
    sendMessage: async () => {
      throw new Error('Укажите корректный email');
    },
  });
  await userEvent.keyboard('anna@example.org, vera@example, gleb@example.org');
  await button('Копия / скрытая').click();
  await userEvent.keyboard('dina(at)example.org');
  await button('Скрыть копии').click();
  const selected = () => {
    const { value, selectionStart, selectionEnd } = document.activeElement as HTMLTextAreaElement;
    return value.slice(selectionStart, selectionEnd);
  };
  await button('Отправить').click();
  await expect.poll(selected).toBe('vera@example');
  await userEvent.keyboard('vera@example.org');
  await button('Отправить').click();
  await expect.poll(selected).toBe('dina(at)example.org');
});

test('while a letter is typed, a screen reader hears nothing of its saving, except that it failed', async () => {
  const saveDraft = vi.fn(
    async (input: DraftInput) => ({ ...input, attachments: [] }) as unknown as PublicDraft,
  );
  await openComposer({ saveDraft });
  const heard = new Set<string | null>();
  const observer = new MutationObserver(() => {
    const regions = document.querySelectorAll('[role=alert], [role=status]:not([aria-live=off])');
    for (const { textContent } of regions) if (textContent?.includes('черновик')) heard.add(textContent);
  });
  observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  await field('Текст письма').click();
  await userEvent.keyboard('Добрый день!');
  await expect.element(page.getByText('Черновик сохранён')).toBeVisible();
  expect([...heard]).toEqual([]);
  saveDraft.mockRejectedValue(new Error('На диске нет места.'));
  await userEvent.keyboard(' Пишу из поезда.');
  await expect.poll(() => [...heard]).toEqual(['Не удалось сохранить черновик. На диске нет места.']);
  observer.disconnect();
});

test('copy recipients are visible even while their fields are collapsed', async () => {
  await openComposer();
  await button('Копия / скрытая').click();
  await userEvent.keyboard('vera@example.org{Tab}gleb@example.org');
  await button('Скрыть копии').click();
  await expect.element(field('Копия')).not.toBeInTheDocument();
  await expect.element(page.getByText('vera@example.org')).toBeVisible();
  await expect.element(page.getByText('gleb@example.org')).toBeVisible();
});

test('the caret comes back to the text after a template, and Escape beside the templates closes the letter', async () => {
  await openComposer();
  await field('Текст письма').click();
  await userEvent.keyboard('Анна');
  await button('Шаблоны и подпись').click();
  await button('Вставить шаблон Шаблон a').click();
  await expect.element(field('Текст письма')).toHaveFocus();
  await userEvent.keyboard('я, ');
  // The signature below looks like a part of the text.
  await page.getByText('Подпись', { exact: true }).click();
  await userEvent.keyboard('и ');
  await expect.element(field('Текст письма')).toHaveValue('Добрый день!\n\nя, и Анна');
  await expectAccessible();
  await button('Шаблоны и подпись').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('a template and a signature that were not saved are still there after the letter was closed', async () => {
  const saveComposePreferences = vi.fn(async (input) => ({ ...preferencesOf('a'), ...input }));
  await openComposer({ saveComposePreferences });
  const signature = page.getByRole('textbox', { name: 'Подпись аккаунта' });
  const text = page.getByRole('textbox', { name: 'Текст шаблона' });
  await button('Шаблоны и подпись').click();
  await signature.fill('Анна');
  await button('Добавить').click();
  await userEvent.keyboard('Отказ{Tab}{Tab}К сожалению');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();

  await button(/^Написать/).click();
  await button('Шаблоны и подпись').click();
  await expect.element(field('Название шаблона')).toHaveFocus();
  await expect.element(signature).toHaveValue('Анна');
  await field('Отправить с аккаунта').selectOptions('b');
  await expect.element(button('Вставить шаблон Шаблон b')).toBeVisible();
  await expect.element(text).not.toBeInTheDocument();
  await expect.element(signature).toHaveValue('');
  await field('Отправить с аккаунта').selectOptions('a');
  await button('Сохранить подпись').click();
  // Looking at another template doesn't lose the text either.
  await button('Изменить шаблон Шаблон a').click();
  await expect.element(text).toHaveValue('Добрый день!');
  await button('Отменить').click();
  await expect.element(text).toHaveValue('К сожалению');
  await button('Сохранить шаблон').click();
  await expect.element(text).not.toBeInTheDocument();
  expect(saveComposePreferences.mock.lastCall?.[0].templates[1]).toMatchObject({ name: 'Отказ' });
});

test('a signature typed back to the stored one gives way to what another computer stores', async () => {
  let stored = 'Анна';
  await openComposer({
    getComposePreferences: async (accountId) => ({ ...preferencesOf(accountId), signature: stored }),
  });
  const signature = page.getByRole('textbox', { name: 'Подпись аккаунта' });
  await button('Шаблоны и подпись').click();
  await signature.fill('Анна!');
  await signature.fill('Анна');
  await userEvent.keyboard('{Escape}');
  stored = 'Анна Белова';
  await button(/^Написать/).click();
  await button('Шаблоны и подпись').click();
  await expect.element(signature).toHaveValue('Анна Белова');
});

test('a second Enter or click does nothing after the first has removed the button', async () => {
  const files = ['скан 1.pdf', 'скан 2.pdf', 'скан 3.pdf'].map((filename) => ({
    id: filename,
    filename,
    size: 1,
  }));
  await openComposer({ selectAttachments: async () => files, releaseAttachments: async () => {} });
  await button('Прикрепить файлы').click();
  const left = () => page.getByRole('button', { name: /^Убрать/ }).all().length;
  await button('Убрать скан 1.pdf').dblClick();
  await expect.poll(left).toBe(2);
  for (const rest of [1, 0]) {
    await expect.element(button(/^Убрать/).first()).toBeVisible();
    (
      button(/^Убрать/)
        .first()
        .element() as HTMLElement
    ).focus();
    await userEvent.keyboard('{Enter}{Enter} ');
    await expect.poll(left).toBe(rest);
  }
  await expect.element(page.getByText('Настройки подписей')).not.toBeInTheDocument();
});

test('why the signatures are not saved stands in sight, beside the button', async () => {
  await openComposer({
    saveSignatureSettings: async () => {
      throw new Error('Проверьте поля и формат подписи.');
    },
  });
  await page.viewport(1440, 600);
  await button('Настроить подписи').click();
  await button('Новая подпись').click();
  await button('Сохранить настройки подписей').click();
  await expect.element(field('Название подписи')).toHaveFocus();
  await expect.element(page.getByText('Проверьте поля и формат подписи.')).toBeInViewport({ ratio: 1 });
});

test("templates saved late don't replace those of another sender", async () => {
  const saved = Promise.withResolvers<ComposePreferences>();
  await openComposer({ saveComposePreferences: () => saved.promise });
  await button('Шаблоны и подпись').click();
  await field('Подпись аккаунта').nth(1).fill('Анна');
  await button('Сохранить подпись').click();
  await field('Отправить с аккаунта').selectOptions('b');
  await expect.element(button('Вставить шаблон Шаблон b')).toBeVisible();
  saved.resolve(preferencesOf('a'));
  await button('Добавить').click();
  await field('Название шаблона').fill('Новый');
  await expect.element(button('Вставить шаблон Шаблон b')).toBeVisible();
});

test('templates that another computer has changed since the letter was opened are shown and kept', async () => {
  let stored = preferencesOf('a');
  const addElsewhere = (name: string) => {
    const template = { id: name, name, subject: '', text: '' };
    stored = { ...stored, templates: [...stored.templates, template] };
  };
  const saveComposePreferences = async (input: ComposePreferences) => {
    stored = input;
    return stored;
  };
  await openComposer({ getComposePreferences: async () => stored, saveComposePreferences });
  addElsewhere('Отказ');
  await button('Шаблоны и подпись').click();
  await expect.element(button('Вставить шаблон Отказ')).toBeVisible();
  addElsewhere('Счёт');
  await page.getByRole('textbox', { name: 'Подпись аккаунта' }).fill('Анна');
  await button('Сохранить подпись').click();
  await expect.element(button('Вставить шаблон Счёт')).toBeVisible();
  expect(stored).toMatchObject({
    signature: 'Анна',
    templates: [{ id: '1' }, { id: 'Отказ' }, { id: 'Счёт' }],
  });
});

test('the letter is shown again if the address book becomes unavailable while it is open', async () => {
  const accounts = [testAccount];
  const sync = { ...initialStateSnapshot.sync, connected: true, userId: '1' };
  let changeAccounts = () => {};
  const getState = vi.fn(async () => ({ ...initialStateSnapshot, accounts, sync }));
  await openComposer({
    getState,
    getAddressBook: () => new Promise(() => {}),
    mutateAddressBook: () => new Promise(() => {}),
    onAccountsChanged(listener) {
      changeAccounts = listener;
      return () => {};
    },
  });
  await button('Выбрать получателей из адресной книги').click();
  await expect.element(field('Текст письма')).not.toBeVisible();
  getState.mockImplementation(async () => ({
    ...initialStateSnapshot,
    accounts,
    sync: { ...sync, connected: false },
  }));
  changeAccounts();
  await expect.element(field('Текст письма')).toBeVisible();
});
