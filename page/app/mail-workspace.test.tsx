import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { listedMessage } from '../testing/listed-message.ts';
import { openProgram } from '../testing/open-program.tsx';
import { scriptedBridge, testAccount, wholeMessage } from '../testing/scripted-bridge.ts';
import { mailFrame, shownLetter, shownText } from '../testing/shown-letter.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';

const messages = [3, 2, 1].map((uid) => listedMessage(uid));
const sixty = Array.from({ length: 60 }, (_, index) => listedMessage(60 - index));
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const row = (uid: number) => button(new RegExp(`Письмо ${uid}$`));

const folder = (path: string): MailFolder => ({
  ...{ path, name: path, delimiter: '/', specialUse: null, selectable: true },
  ...{ protected: path === 'INBOX', canCreateChild: true, total: 0, unread: 0 },
});

async function open(bridge: Partial<DesktopBridge> = {}, listed = messages): Promise<void> {
  await openProgram(listed, bridge);
}

/** Opens the program on these letters. The returned function tells it that there are more. */
async function openWithNews(listed: MessageSummary[]): Promise<() => void> {
  let tell = () => {};
  const onAccountsChanged: DesktopBridge['onAccountsChanged'] = (listener) => {
    tell = listener;
    return () => {};
  };
  await open({ onAccountsChanged }, listed);
  return () => tell();
}

/** Turns the mouse wheel, and waits until the list has followed it. */
async function scrollList(times: number): Promise<void> {
  const list = document.querySelector('.message-list') as HTMLElement;
  const end = Math.min(list.scrollTop + 300 * times, list.scrollHeight - list.clientHeight);
  await userEvent.wheel(page.getByRole('region', { name: 'Список писем' }), { delta: { y: 300 }, times });
  await expect.poll(() => list.scrollTop).toBeCloseTo(end, 0);
}

test('reading, searching and settings work by keyboard and with a screen reader', async () => {
  await page.viewport(1440, 900);
  await open();
  await row(3).click();
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  await expectAccessible();

  await userEvent.keyboard('{Control>}f{/Control}');
  await expect.element(page.getByRole('textbox', { name: 'Поиск писем' })).toHaveFocus();
  await userEvent.keyboard('договор');
  await expect.element(page.getByRole('heading', { name: 'Поиск писем' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('heading', { name: 'Входящие' })).toHaveFocus();

  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  await expect.element(row(2)).toHaveFocus();
  await expect.poll(shownText).toContain('Письмо 2 целиком');
  await userEvent.keyboard('{F6}');
  await expect.element(button('Вернуться к списку')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(row(2)).toHaveFocus();

  await button('Настройки').click();
  await expectAccessible();
  await button('Темы и оформление').click();
  await page.getByRole('radio', { name: 'Космос' }).click({ force: true });
  expect(document.documentElement.dataset.appearanceTheme).toBe('cosmos');
  await expectAccessible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Настройки')).toHaveFocus();
});

test('F6 leads to the first entry of every kind of list', async () => {
  await page.viewport(1440, 900);
  const draft: StateSnapshot['drafts'][number] = {
    ...{ id: '1', accountId: 'a', updatedAt: '2027-01-01', attachments: [] },
    ...{ to: '', cc: '', bcc: '', subject: 'Смета', text: '' },
  };
  await open({
    getState: async () => ({ ...initialStateSnapshot, accounts: [testAccount], drafts: [draft] }),
  });
  await button('По отправителям').click();
  for (const [folder, entry] of [
    ['Входящие', /^Анна/],
    ['Черновики', /Смета/],
  ] as const) {
    await button(new RegExp(`^${folder}`)).click();
    await userEvent.keyboard('{F6}');
    await expect.element(button(entry)).toHaveFocus();
  }
});

test('the Page keys and Space scroll a long letter from the toolbar and from its text', async () => {
  await page.viewport(1440, 900);
  const text = 'Строка\n'.repeat(300);
  await open({ readMessage: async ({ uid }) => ({ ...wholeMessage(uid), text }) });
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await row(3).click();
  await expect.poll(shownText).toContain('Строка');
  const scrolled = () => document.querySelector('.reader-content')?.scrollTop;
  await userEvent.keyboard('{F6}{PageDown}');
  await expect.poll(scrolled).toBeGreaterThan(300);
  await userEvent.keyboard('{PageUp}');
  await expect.poll(scrolled).toBe(0);

  mailFrame().focus();
  await expect.poll(() => shownLetter().hasFocus()).toBe(true);
  // Selected text doesn't change what Space does.
  await userEvent.keyboard('{Control>}a{/Control} ');
  await expect.poll(scrolled).toBeGreaterThan(300);
  await userEvent.keyboard('{Shift>} {/Shift}');
  await expect.poll(scrolled).toBe(0);
});

test.each([
  { layout: 'Russian', key: 'т', opened: () => page.getByRole('dialog', { name: 'Новое письмо' }) },
  { layout: 'Colemak', key: 'k', opened: () => page.getByPlaceholder('Тема, отправитель, текст') },
])('shortcuts follow the letters of a $layout keyboard layout', async ({ key, opened }) => {
  await page.viewport(1440, 900);
  await open();
  await expect.element(row(3)).toBeVisible();
  const pressed = new KeyboardEvent('keydown', { key, code: 'KeyN', ctrlKey: true, bubbles: true });
  document.body.dispatchEvent(pressed);
  await expect.element(opened()).toBeVisible();
});

test('the focus moves on when its element is removed, and returns when it was only disabled', async () => {
  await page.viewport(1440, 900);
  const moves: PromiseWithResolvers<void>[] = [];
  await open({
    moveMessage: async () => ({ ok: true, destination: 'Archive' }),
    batchMessages: async (actions) => {
      const answer = Promise.withResolvers<void>();
      moves.push(answer);
      await answer.promise;
      return actions.map(() => ({ moved: false }));
    },
  });
  await row(3).click();
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  (button('В архив').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(row(2)).toHaveFocus();

  await userEvent.keyboard('{Control>}a{/Control}');
  const markRead = button('Отметить выбранные письма прочитанными');
  (markRead.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(markRead).toBeDisabled();
  await expect.poll(() => document.activeElement).toBe(document.body);
  moves[0]?.resolve();
  await expect.element(page.getByText(/Отмечено/)).toBeVisible();
  await expect.poll(() => document.activeElement).not.toBe(document.body);
});

test('the focus follows its folder, and goes to the next one after a deletion', async () => {
  await page.viewport(1440, 900);
  // Not all of them fit into the window.
  let names = Array.from({ length: 100 }, (_, index) => `Зал ${100 + index}`);
  let changeElsewhere: () => void = () => {};
  await open({
    onAccountsChanged(listener) {
      changeElsewhere = () => listener({ accountId: testAccount.id });
      return () => {};
    },
    listFolders: async () => ['INBOX', ...names.toSorted()].map(folder),
    renameMailFolder: async ({ path, name }) => {
      names = names.with(names.indexOf(path), name);
      return { path: name };
    },
    deleteMailFolder: async ({ path }) => {
      names = names.filter((name) => name !== path);
    },
  });
  await button('anna@example.test').click();
  await button('Зал 105').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Переименовать папку' }).click();
  await expect.element(page.getByLabelText('Название папки')).toHaveFocus();
  await userEvent.keyboard('Акты{Enter}');
  await expect.element(button('Акты')).toHaveFocus();

  await button('Зал 106').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Удалить папку' }).click();
  await button('Удалить').click();
  await expect.element(button('Зал 107')).toHaveFocus();

  for (const added of 'абвгдежзиклм') {
    names = [...names, `Зал 100${added}`];
    changeElsewhere();
    await expect.element(button(`Зал 100${added}`)).toBeInTheDocument();
    await expect.element(button('Зал 107')).toHaveFocus();
  }
});

test('a folder can be chosen by keyboard as soon as the folders are loaded, and a key pressed earlier does nothing', async () => {
  await page.viewport(1440, 900);
  const folders = Promise.withResolvers<MailFolder[]>();
  await open({ listFolders: () => folders.promise });
  await row(3).click();
  (button('Переместить в папку').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}{Enter}');
  await expect.element(page.getByText('Загружаем папки…')).toBeVisible();
  folders.resolve([folder('Счета')]);
  await expect.element(page.getByLabelText('Папка назначения')).toHaveFocus();
});

test('a range of letters can be selected with the mouse and deleted with a key', async () => {
  await page.viewport(1440, 900);
  const moved: number[] = [];
  await open({
    batchMessages: async (actions) => {
      moved.push(...actions.map(({ uid }) => uid));
      return actions.map(() => ({ moved: true }));
    },
  });
  await row(3).click();
  const place = row(3).element().getBoundingClientRect().top;
  await row(2).click({ modifiers: ['Shift'] });
  await expect.element(page.getByText('Выбрано: 2')).toBeVisible();
  expect(row(3).element().getBoundingClientRect().top).toBe(place);
  await userEvent.keyboard('{Delete}');
  await expect.poll(() => moved).toEqual([3, 2]);
  // A row that only has the focus isn't selected.
  await expect.element(row(1)).toHaveFocus();
  await userEvent.keyboard('{Delete}');
  expect(moved).toEqual([3, 2]);
});

test('while the profile is locked, no welcome screen appears, and mail opens once it is unlocked', async () => {
  await page.viewport(1000, 700);
  const answers = [Promise.withResolvers<StateSnapshot>(), Promise.withResolvers<StateSnapshot>()];
  const bridge = scriptedBridge(messages);
  let asked = 0;
  await open({ getState: () => answers[asked++]?.promise ?? bridge.getState() });
  const invitation = page.getByText(/Подключить|Добавить почт/);
  await expect.element(page.getByText('Открываем почту…')).toBeVisible();
  await expect.element(invitation).not.toBeInTheDocument();

  answers[0]?.reject(new Error('Хранилище недоступно.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Хранилище недоступно.');
  await expect.element(invitation).not.toBeInTheDocument();
  await expectAccessible();
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Повторить')).toBeDisabled();
  answers[1]?.reject(new Error('Хранилище всё ещё недоступно.'));
  await expect.element(button('Повторить')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(row(3)).toBeVisible();
});

test('at midnight, times in the list change to dates', async () => {
  await page.viewport(1440, 900);
  const today = new Date(2026, 2, 5, 23, 50);
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime(today);
  await open(
    {},
    messages.map((message) => ({ ...message, date: today.toISOString() })),
  );
  await expect.element(row(2)).toHaveTextContent('23:50');
  vi.setSystemTime(new Date(2026, 2, 6, 0, 10));
  await row(3).click();
  await expect.element(row(2)).toHaveTextContent('5 мар.');
});

test('the next page of a list is loaded on request, and the keys go on from its first letter', async () => {
  await page.viewport(1440, 900);
  await open({
    listMessages: async ({ cacheOnly, cursor }) => {
      const isNext = Boolean(cursor?.a);
      return {
        messages: cacheOnly ? [] : isNext ? messages.slice(1) : messages.slice(0, 1),
        errors: [],
        hasMore: !isNext,
        nextCursor: { a: isNext ? null : { beforeUid: 3, uidValidity: '1' } },
        inboxUnread: {},
        restartedScopes: [],
        checkedScopes: cacheOnly ? [] : ['a'],
        cachedScopes: [],
        offlineAccounts: [],
      };
    },
  });
  await row(3).click();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(row(2)).toHaveFocus();
  await expect.element(row(1)).toBeVisible();
  await expect.element(button('Загрузить ещё')).not.toBeInTheDocument();
});

test('in a narrow window the search can be opened by keyboard even from an open letter', async () => {
  await page.viewport(640, 800);
  await open();
  await row(3).click();
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  await userEvent.keyboard('{Control>}f{/Control}договор');
  await expect.element(page.getByRole('textbox', { name: 'Поиск писем' })).toHaveValue('договор');
  await row(3).click();
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  await expect.element(button('Вернуться к списку')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(row(3)).toHaveFocus();
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.element(page.getByRole('heading', { name: 'Входящие' })).toHaveFocus();
});

test('visiting the empty search field changes neither the list nor the open letter', async () => {
  await page.viewport(1440, 900);
  await open();
  const title = (name: string) => page.getByRole('heading', { name });
  const search = page.getByRole('textbox', { name: 'Поиск писем' });
  await row(3).click();
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  for (const leave of [
    () => userEvent.keyboard('{Tab}'),
    () => userEvent.keyboard('{Escape}'),
    () => page.getByText('Найдите письмо').click(),
  ]) {
    await search.click();
    await expect.element(title('Поиск писем')).toBeVisible();
    await leave();
    await expect.element(title('Входящие')).toBeVisible();
    await expect.element(row(1)).toBeVisible();
    expect(shownText()).toContain('Письмо 3 целиком');
  }

  // Shift+Tab first reaches the button that closes the search. The search stays open until the focus is there.
  await search.click();
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}');
  await expect.element(button('Закрыть поиск')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(title('Входящие')).toHaveFocus();

  // With only a space in the field, Tab first reaches the button that clears it. The search stays open there too.
  await search.click();
  await userEvent.keyboard(' {Tab}');
  await expect.element(row(3)).toHaveFocus();

  await search.click();
  await button('С вложениями').click();
  await expect.element(title('Поиск писем')).toBeVisible();
  await expect.element(button('Вернуться к списку')).not.toBeInTheDocument();
});

test('letters just read stay in the list of unread ones for keys, menu and selection until the user leaves it', async () => {
  await page.viewport(1440, 900);
  let listed = [4, 3, 2, 1].map((uid) => listedMessage(uid));
  let tellChange = () => {};
  let answers = 0;
  const { listMessages } = scriptedBridge([]);
  await open({
    listMessages: async (query) => {
      const answer = await listMessages(query);
      if (query.cacheOnly) return answer;
      answers += 1;
      const observed = (query.verifyMessages ?? []).map(({ uid }) => {
        const { read, starred } = listed.find((message) => message.uid === uid) ?? {};
        const state = read === undefined ? { missing: true as const } : { read, starred: starred === true };
        return { accountId: 'a', folder: 'INBOX', uidValidity: '7', uid, ...state };
      });
      return { ...answer, messages: listed.filter(({ read }) => !(query.unreadOnly && read)), observed };
    },
    readMessage: async ({ uid }) => {
      listed = listed.map((message) => (message.uid === uid ? { ...message, read: true } : message));
      return wholeMessage(uid);
    },
    onAccountsChanged: (listener) => {
      tellChange = listener;
      return () => {};
    },
  });
  const refresh = async () => {
    const before = answers;
    tellChange();
    await expect.poll(() => answers).toBeGreaterThan(before);
  };
  const readRow = (uid: number) => button(`Анна. Письмо ${uid}`);

  await button(/^Непрочитанные/).click();
  await row(4).click();
  await expect.poll(shownText).toContain('Письмо 4 целиком');
  await page.getByRole('toolbar', { name: 'Действия с письмом' }).hover();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.poll(shownText).toContain('Письмо 3 целиком');
  await refresh();
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(readRow(4)).toHaveFocus();
  await userEvent.keyboard('=');
  await expect.element(page.getByText('Выбрано 4 письма')).toBeVisible();
  await userEvent.keyboard('{Escape}');

  await userEvent.keyboard('{Shift>}{F10}{/Shift}');
  await refresh();
  await expect.element(page.getByRole('menu', { name: 'Действия с письмами' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await row(2).click({ modifiers: ['Shift'] });
  await refresh();
  await expect.element(page.getByText('Выбрано: 3')).toBeVisible();

  listed = listed.filter(({ uid }) => uid !== 4);
  await refresh();
  await expect.element(row(4)).not.toBeInTheDocument();
  await expect.element(readRow(3)).toBeVisible();
  await button('Все письма').click();
  await expect.element(row(3)).toBeVisible();
  await button(/^Непрочитанные/).click();
  await expect.element(row(2)).toBeVisible();
  await expect.element(row(3)).not.toBeInTheDocument();
});

test('a new letter neither moves rows under the pointer nor joins a selection before it is shown', async () => {
  await page.viewport(1440, 900);
  const listed = [...messages];
  let arrive = () => {};
  let told = 0;
  const { listMessages } = scriptedBridge(listed);
  await open(
    {
      listMessages: async (query) => {
        const answer = await listMessages(query);
        told = answer.messages.length;
        return answer;
      },
      onAccountsChanged: (listener) => {
        arrive = listener;
        return () => {};
      },
    },
    listed,
  );
  await row(1).click();
  const { top } = row(1).element().getBoundingClientRect();
  listed.push(listedMessage(4, { date: listedMessage(2.5).date }));
  arrive();
  await expect.poll(() => told).toBe(4);
  await row(3).click({ modifiers: ['Shift'] });
  expect(row(1).element().getBoundingClientRect().top).toBe(top);
  await expect.element(page.getByText('Выбрано: 3')).toBeVisible();
  await button('Снять выделение').hover();
  await expect.element(row(4)).toBeVisible();
  await expect.element(page.getByText('Выбрано: 3')).toBeVisible();
});

test('a line above the list moves neither the row that is being clicked nor a list that is scrolled', async () => {
  await page.viewport(1440, 900);
  const answer = Promise.withResolvers<never>();
  await open({ readMessage: () => answer.promise }, sixty);
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  const top = (uid: number) => Math.round(row(uid).element().getBoundingClientRect().top);
  const pointer = (type: string, target: Element) =>
    target.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  await row(60).click();
  const before = top(60);
  pointer('pointerdown', row(60).element());
  answer.reject(new Error('Письмо не найдено.'));
  await expect.poll(shownText).toContain('Текст');
  expect(top(60)).toBe(before);
  pointer('pointerup', document.body);
  const line = page.getByText('Письмо не найдено.');
  await expect.element(line).toBeVisible();

  await scrollList(6);
  await expect.element(row(35)).toBeInViewport();
  const scrolled = top(35);
  await button('Закрыть').click();
  await expect.element(line).not.toBeInTheDocument();
  expect(top(35)).toBe(scrolled);
});

test('a line above the list stays until the click that is on its way to its button, and no longer', async () => {
  await page.viewport(1440, 900);
  const mailMutations = { ...initialStateSnapshot.mailMutations, failed: 1 };
  const snapshot = { ...initialStateSnapshot, accounts: [testAccount], mailMutations };
  const dismissMailMutationError = vi.fn(async () => {});
  const getState = vi.fn(async () => ({ ...snapshot }));
  let tell = () => {};
  const onAccountsChanged: DesktopBridge['onAccountsChanged'] = (listener) => {
    tell = listener;
    return () => {};
  };
  await open({ getState, dismissMailMutationError, onAccountsChanged });
  const heading = page.getByRole('heading', { name: 'Входящие' });
  await heading.hover();
  const line = button('Закрыть');
  const change = (mailMutations: StateSnapshot['mailMutations']) => {
    snapshot.mailMutations = mailMutations;
    tell();
  };
  line.element().addEventListener('pointermove', () => change(initialStateSnapshot.mailMutations));
  await line.click({ delay: 300 });
  expect(dismissMailMutationError).toHaveBeenCalledOnce();
  await expect.element(line).not.toBeInTheDocument();

  change(mailMutations);
  await expect.element(line).toBeVisible();
  // The browser's menu for selected text swallows the release of the mouse button.
  line.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await heading.hover();
  change(initialStateSnapshot.mailMutations);
  await expect.element(line).not.toBeInTheDocument();
});

test.each([
  { width: 640, further: 0, leave: 'Вернуться к списку' },
  { width: 1440, further: 4, leave: 'В архив' },
])('with the mouse, $leave leaves the list where it was scrolled to', async ({ width, further, leave }) => {
  await page.viewport(width, 900);
  await open({ moveMessage: async () => ({ ok: true, destination: 'Archive' }) }, sixty);
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await scrollList(6);
  await row(35).click();
  await expect.poll(shownText).toContain('Письмо 35 целиком');
  if (further) await scrollList(further);
  const top = () =>
    document.querySelector(`[aria-label$="${35 - 3 * further}"]`)?.getBoundingClientRect().top;
  const before = top();
  await button(leave).click();
  await expect.poll(() => document.activeElement?.className).toBe('message-row-open');
  expect(top()).toBeCloseTo(before ?? 0, 0);
});

test('a letter just read is in sight when the user returns to the list after going on in the reader', async () => {
  await page.viewport(640, 900);
  await open({}, sixty);
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await row(54).click();
  for (const uid of [53, 52, 51]) {
    await button('Следующее письмо').click();
    await expect.poll(shownText).toContain(`Письмо ${uid} целиком`);
  }
  await button('Вернуться к списку').click();
  await expect.element(row(51)).toHaveFocus();
  await expect.element(row(51)).toBeInViewport({ ratio: 0.9 });
});

test('a letter that has just lost its star is no longer counted, although it stays under the pointer', async () => {
  await page.viewport(1440, 900);
  const starred = messages.map((message) => ({ ...message, starred: true }));
  await open({ updateMessage: async () => {} }, starred);
  await button('Избранное').click();
  await expect.element(page.getByText('3 письма во всех папках')).toBeVisible();
  await button('Убрать из избранного').nth(1).click();
  await expect.element(page.getByText('2 письма во всех папках')).toBeVisible();
  await expect.element(row(2)).toBeVisible();
  await page.getByText('2 письма во всех папках').hover();
  await expect.element(row(2)).not.toBeInTheDocument();
});

test('a letter opened from a notification during a search stays open', async () => {
  await page.viewport(1440, 900);
  let click: (message: MessageSummary) => void = () => {};
  await open({
    onOpenNotification: (listener) => {
      click = listener;
      return () => {};
    },
  });
  const search = page.getByRole('textbox', { name: 'Поиск писем' });
  await search.click();
  click(listedMessage(2));
  await expect.poll(shownText).toContain('Письмо 2 целиком');
  // The browser repeats focusin for the focused element whenever the window is activated.
  document.activeElement?.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
  await expect.element(search).toHaveAttribute('placeholder', 'Поиск по всем ящикам');
  await expect.element(button('Вернуться к списку')).toBeVisible();
});

test("closing a dialog doesn't scroll the list back to the open letter", async () => {
  await page.viewport(1440, 900);
  await open({}, sixty);
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await row(60).click();
  await expect.poll(shownText).toContain('Письмо 60 целиком');
  const list = document.querySelector('.message-list') as HTMLElement;
  for (const opener of [row(60), button('Обновить почту')].map((found) => found.element() as HTMLElement)) {
    opener.focus({ preventScroll: true });
    list.scrollTop = 1_500;
    await userEvent.keyboard('{Control>}n{/Control}');
    await expect.element(page.getByRole('dialog')).toBeVisible();
    await userEvent.keyboard('{Escape}');
    await expect.poll(() => document.activeElement).toBe(opener);
    expect(list.scrollTop).toBe(1_500);
  }
});

test('switching to the compact list and back keeps the scroll position', async () => {
  await page.viewport(1440, 900);
  await open({}, sixty);
  await expect.element(row(60)).toBeVisible();
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  const list = document.querySelector('.message-list') as HTMLElement;
  const edge = list.getBoundingClientRect().top;
  const top = () =>
    [...list.querySelectorAll('.message-row')]
      .find((shown) => shown.getBoundingClientRect().top >= edge - 1)
      ?.querySelector('.message-row-subject')?.textContent;
  list.scrollTop = 1_800;
  await expect.poll(top).toBe('Письмо 39');
  for (let change = 1; change <= 2; change++) {
    await button('Компактный вид списка писем').click();
    await new Promise((resolve) => setTimeout(resolve, 300));
    await expect.poll(top).toBe('Письмо 39');
  }
});

test('the list keeps its scroll position when a narrow window becomes wide', async () => {
  await page.viewport(640, 900);
  await open({}, sixty);
  await expect.element(row(60)).toBeVisible();
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  const list = document.querySelector('.message-list') as HTMLElement;
  list.scrollTop = 1_800;
  await page.viewport(1440, 900);
  await expect.poll(() => list.clientWidth).toBe(343);
  expect(list.scrollTop).toBe(1_800);
});

test('letters that arrive above a scrolled list leave the visible rows in place', async () => {
  await page.viewport(1440, 900);
  const listed = [...sixty];
  const arrive = await openWithNews(listed);
  await expect.element(row(60)).toBeVisible();
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await scrollList(6);
  await expect.element(row(35)).toBeInViewport();
  const { top } = row(35).element().getBoundingClientRect();
  for (const added of [1, 3, 12]) {
    const first = listed.length + 1;
    for (let uid = first; uid < first + added; uid++) listed.unshift(listedMessage(uid));
    arrive();
    await expect.element(page.getByText(`${listed.length} пис`)).toBeVisible();
    await expect.poll(() => Math.round(row(35).element().getBoundingClientRect().top - top)).toBe(0);
  }
});

test('the heading of a group that is being clicked stays in place when another group moves to the top', async () => {
  await page.viewport(1440, 900);
  const from = (name: string) => ({ from: { name, address: `${name}@example.com` } });
  const listed = [listedMessage(2, from('Анна')), listedMessage(1, from('Борис'))];
  const arrive = await openWithNews(listed);
  await button('По отправителям').click();
  const anna = button(/^Анна, /);
  const { top } = anna.element().getBoundingClientRect();
  anna.element().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  listed.unshift(listedMessage(3, from('Вера')));
  arrive();
  await expect.element(page.getByText('3 письма')).toBeVisible();
  expect(anna.element().getBoundingClientRect().top).toBe(top);
  document.body.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }));
  await expect.element(button(/^Вера, /)).toBeVisible();
});

test('a group that gets a letter moves to the top without taking the list along', async () => {
  await page.viewport(1440, 900);
  const from = (name: string) => ({ from: { name, address: `${name}@example.com` } });
  const listed = Array.from({ length: 30 }, (_, index) => listedMessage(60 - index, from('Анна')));
  for (let uid = 30; uid > 0; uid--) listed.push(listedMessage(uid, from(`Борис ${uid}`)));
  const arrive = await openWithNews(listed);
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await button('По отправителям').click();
  await button(/^Анна, /).click();
  await userEvent.wheel(page.getByRole('region', { name: 'Список писем' }), { delta: { y: 300 }, times: 3 });
  await expect.element(row(46)).toBeInViewport();
  const { top } = row(46).element().getBoundingClientRect();
  listed.unshift(listedMessage(61, from('Борис 7')));
  arrive();
  await expect.element(page.getByText('61 письмо')).toBeVisible();
  await expect.poll(() => Math.round(row(46).element().getBoundingClientRect().top - top)).toBe(0);
});

test('the last page of a grouped list leaves the first visible letter in place, wherever the open one is', async () => {
  await page.viewport(1440, 900);
  const from = (name: string) => ({ from: { name, address: `${name}@example.com` } });
  const byAnna = Array.from({ length: 20 }, (_, index) => listedMessage(60 - index, from('Анна')));
  const byOthers = Array.from({ length: 10 }, (_, index) =>
    listedMessage(30 - index, from(`Борис ${index}`)),
  );
  const pages = [[...byAnna.slice(0, 10), ...byOthers], byAnna.slice(10)];
  const { listMessages } = scriptedBridge([]);
  await open({
    listMessages: async (query) => {
      const isNext = Boolean(query.cursor?.a);
      const nextCursor = { a: isNext ? null : { beforeUid: 3, uidValidity: '7' } };
      const listed = query.cacheOnly ? [] : (pages[Number(isNext)] ?? []);
      return { ...(await listMessages(query)), messages: listed, hasMore: !isNext, nextCursor };
    },
  });
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  await button('По отправителям').click();
  await button(/^Анна, /).click();
  await row(60).click();
  await scrollList(6);
  await expect.element(row(51)).toBeInViewport();
  const { top } = row(51).element().getBoundingClientRect();
  await button('Загрузить ещё').click();
  await expect.element(row(50)).toBeInViewport();
  expect(Math.round(row(51).element().getBoundingClientRect().top - top)).toBe(0);
});

test('in a small window the filters stay in one line beside a long count', async () => {
  await page.viewport(1080, 672);
  await open(
    {},
    Array.from({ length: 100 }, (_, index) => listedMessage(100 - index)),
  );
  await button(/^Непрочитанные 99\+/).click();
  const filters = page.getByRole('group', { name: 'Быстрые фильтры' }).getByRole('button').elements();
  expect(new Set(filters.map((filter) => filter.getBoundingClientRect().top)).size).toBe(1);
});

test('in a narrow window the focus stays in the letter when a notice closes', async () => {
  await page.viewport(640, 800);
  await open({ moveMessage: async () => ({ ok: true, destination: 'Archive' }) });
  await row(3).click();
  await button('В архив').click();
  await row(2).click();
  await button('Закрыть уведомление').click();
  await expect.element(button('Вернуться к списку')).toHaveFocus();
});

test('after closing a notice, the focus returns to the text being written', async () => {
  await page.viewport(1440, 900);
  await open({ moveMessage: async () => ({ ok: true, destination: 'Archive' }) });
  await row(3).click();
  await button('В архив').click();
  await expect.element(button('Закрыть уведомление')).toBeVisible();
  await userEvent.keyboard('{Control>}n{/Control}');
  const text = page.getByRole('textbox', { name: 'Текст письма' });
  await text.click();
  await button('Закрыть уведомление').click();
  await expect.element(button('Закрыть уведомление')).not.toBeInTheDocument();
  await expect.element(text).toHaveFocus();
});

test('in a narrow window the focus returns to the list after a dialog opened from the folders', async () => {
  await page.viewport(640, 800);
  await open();
  await button('Показать папки').click();
  await button('Написать письмо').click();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(row(3)).toHaveFocus();
});

test.each([
  { letter: 'with text', preview: 'Текст', shown: 'Текст' },
  { letter: 'with nothing but files', preview: '', shown: 'В этом письме нет текстового содержимого.' },
])('the row of a letter $letter shows a preview once it is read', async ({ preview, shown }) => {
  await page.viewport(1440, 900);
  const readMessage: DesktopBridge['readMessage'] = async (letter) => ({
    ...(await scriptedBridge(messages).readMessage(letter)),
    preview,
  });
  await open({ readMessage }, [listedMessage(3, { preview: '' })]);
  await expect.element(page.getByText('Откройте письмо, чтобы прочитать')).toBeVisible();
  await row(3).click();
  await expect.element(page.getByText('Откройте письмо, чтобы прочитать')).not.toBeInTheDocument();
  await expect.element(row(3).getByText(shown)).toBeVisible();
});

test('all buttons above an archived letter are visible in the narrowest pane', async () => {
  await page.viewport(1440, 900);
  const snapshot = { ...initialStateSnapshot, accounts: [testAccount], localMailReminders: true as const };
  const archived = listedMessage(3, { folder: 'Archive', folderRole: '\\Archive' });
  const readMessage = async () => ({ ...wholeMessage(3), ...archived });
  await open({ getState: async () => snapshot, readMessage }, [archived]);
  await row(3).click();
  await expect.element(button('Вернуть во входящие')).toBeVisible();
  await expect.element(button('Напомнить позже')).toBeVisible();
  const pane = document.querySelector<HTMLElement>('.reading-pane');
  // This width remains for the pane at 125% in the smallest window.
  if (pane) pane.style.maxWidth = '300px';
  const toolbar = page.getByRole('toolbar', { name: 'Действия с письмом' }).element();
  expect(toolbar.clientWidth).toBe(300);
  expect(toolbar.scrollWidth).toBe(300);
});

test('only the visible part of a long list is drawn, and the arrow keys continue from the current row', async () => {
  await page.viewport(1440, 900);
  const count = 3000;
  await open(
    {},
    Array.from({ length: count }, (_, index) => listedMessage(count - index)),
  );
  document.querySelector<HTMLElement>('.workspace-shell')?.style.setProperty('height', '900px');
  const list = document.querySelector('.message-list');
  const near = 2800;
  await row(near + 1).click();
  await expect.element(row(near + 1)).toHaveFocus();

  list?.scrollTo({ top: list.scrollHeight });
  await expect.element(row(1)).toBeInViewport();
  expect(document.querySelectorAll('.message-row').length).toBeLessThan(count / 3);

  await userEvent.keyboard('{ArrowDown}');
  await expect.element(row(near)).toHaveFocus();
  await expect.element(row(near)).toBeInViewport();
});

test('the window appears before the mail is loaded', async () => {
  await open({ getState: () => new Promise(() => {}) });
  await expect.element(page.getByText('Открываем почту…')).toBeVisible();
});

test("a letter that can't be shown doesn't affect the rest of the window", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await page.viewport(1440, 900);
  const broken = { ...listedMessage(3), subject: {} as string };
  let listed = [broken];
  await open({ listMessages: async (query) => scriptedBridge(listed).listMessages(query) }, listed);
  await expect.element(page.getByText('Не удалось показать эту часть окна.')).toBeVisible();
  listed = messages;
  await button('Архив').click();
  await expect.element(row(2)).toBeVisible();
});
