/*
 * Checks both halves of the page bridge without a window: the answerer, which judges a call and
 * runs the operation, and the page script, which turns results into return values or errors. The
 * first tests hand calls straight to the answerer with a made-up caller. The later ones go through
 * `connect`, which joins the halves with JSON text in between, so a value has to survive both
 * conversions. The fake operations are shared, and the call count of `getState` is cleared before
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import type { PageCall, PageFrame, PageTransport } from '../shell/desktop-shell.ts';
import { createCallAnswerer } from './answer-calls.ts';
import { openBridge, pageEvents } from './page-script.ts';

const page: PageFrame = { page: 'main', isTopFrame: true, address: 'https://app/index.html' };
const REFUSED = { ok: false, error: 'Запрос из недоверенного окна отклонён.' };

/**
 * Returns its input, so a test can see what reached the operation.
 */
const getState = vi.fn(async (input?: unknown) => input);
const operations = {
  getState,
  async saveDraft() {
    throw new UserError('Черновик изменён на другом устройстве.', { code: 'draft_conflict' });
  },
  // Fails like `saveDraft`, but with a code that the page isn't meant to get.
  async addAccount() {
    throw new UserError('Укажите адрес.', { code: 'VALIDATION' });
  },
  connectMailOAuth: async (input: unknown) => input,
  // Gives true if the bridge has dropped whatever the page passed.
  cancelMailOAuth: async (input: unknown) => input === undefined,
} as unknown as OperationTable;

beforeEach(() => getState.mockClear());

test.each<[string, Partial<PageFrame>, PageFrame | undefined]>([
  ['a frame of a letter', { isTopFrame: false }, page],
  ['another page', { page: 'other' }, page],
  ['another address', { address: 'https://app/other.html' }, page],
  ['a frame that is gone', { address: undefined }, { ...page, address: undefined }],
  ['a closed window', {}, undefined],
])('a call from %s is refused', async (_, caller, ownPage) => {
  const answer = createCallAnswerer({ operations, ownPage: () => ownPage });
  const call: PageCall = { caller: { ...page, ...caller }, name: 'getState', input: undefined };
  expect(await answer(call)).toEqual(REFUSED);
  // A refusal is an ordinary result and not a rejection, so the operation's call count has to show
  // that it didn't run.
  expect(getState).not.toHaveBeenCalled();
});

test('the input may have a million bytes of JSON', async () => {
  const answer = createCallAnswerer({ operations, ownPage: () => page });
  const send = (input: unknown) => answer({ caller: page, name: 'getState', input });
  // In UTF-8 each `я` takes two bytes, and the JSON quotes add two more: 499,999 × 2 + 2 =
  // 1,000,000. The extra `a` below makes 1,000,001.
  const largest = 'я'.repeat(499_999);
  expect(await send(largest)).toEqual({ ok: true, value: largest });
  expect(await send(`${largest}a`)).toEqual({ ok: false, error: 'Запрос превышает допустимый размер.' });
  expect(await send(undefined)).toEqual({ ok: true, value: undefined });
});

test('only operations in the table can be called', async () => {
  const answer = createCallAnswerer({ operations, ownPage: () => page });
  // Plain objects inherit `toString`, so merely looking up the name in the table would find a
  // function.
  await expect(answer({ caller: page, name: 'toString', input: undefined })).rejects.toThrow('not served');
});

/** Connects the page's side of the bridge to the main process, as the window does. */
function connect(setZoom = vi.fn()) {
  const answer = createCallAnswerer({ operations, ownPage: () => page });
  const transport: PageTransport = {
    // Both directions carry text. A call without input has no text, and `JSON.parse` would throw
    // on undefined.
    call: async (name, input) =>
      JSON.stringify(await answer({ caller: page, name, input: input && JSON.parse(input) })),
    listen: () => () => {},
    setZoom,
  };
  const window = {} as { velmora: DesktopBridge };
  openBridge(transport, Object.keys(operations), pageEvents, window);
  return window.velmora;
}

test('the page has a read-only function for each operation', () => {
  const bridge = connect();
  expect(bridge).toHaveProperty('getState');
  expect(bridge).toHaveProperty('accountConnectMailOAuth');
  expect(bridge).not.toHaveProperty('connectMailOAuth');
  // The fake table has no `reconnectMailOAuth`, so its renamed function must be missing too.
  expect(bridge).not.toHaveProperty('accountReconnectMailOAuth');
  expect(bridge).not.toHaveProperty('sendMessage');
  expect(Object.isFrozen(bridge)).toBe(true);
});

test('the page gets only those error codes that it handles', async () => {
  const bridge = connect();
  await expect(bridge.saveDraft({} as never)).rejects.toEqual({
    name: 'VelmoraDraftError',
    code: 'draft_conflict',
    message: 'Черновик изменён на другом устройстве.',
  });
  const failure = await bridge.addAccount({} as never).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  expect(failure).toMatchObject({ message: 'Укажите адрес.' });
  expect(failure).not.toHaveProperty('code');
});

test('a browser sign-in is called with the provider only', async () => {
  const bridge = connect();
  expect(await bridge.accountConnectMailOAuth('gmail')).toEqual({ provider: 'gmail' });
  expect(await bridge.accountCancelMailOAuth()).toBe(true);
});

test('the interface scale accepts whole percentages from 80 to 125', () => {
  const setZoom = vi.fn();
  const bridge = connect(setZoom);
  // The first four are out of range, not whole or not a number, and are dropped without an error.
  for (const percent of [79, 126, 100.5, '100' as never, 80, 100, 125]) bridge.setInterfaceScale(percent);
  expect(setZoom.mock.calls).toEqual([[0.8], [1], [1.25]]);
});
