import { useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { createStore } from '../kit/store.ts';
import { messageKey } from '../model/message-keys.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';

/** For the second click of a double click, and for one that follows because the first seemed to do nothing. */
const STEADY_MS = 2_000;
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'];

type ClickedRow = {
  /** The row that was clicked last, as long as the pointer rests on it. */
  key: string | undefined;
  /** The click was a moment ago. */
  isFresh: boolean;
};

const clicked = createStore<ClickedRow>({ key: undefined, isFresh: false });
let timer: ReturnType<typeof setTimeout> | undefined;

const rowKeyOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-message]')?.dataset.message : undefined;

function leave(): void {
  clearTimeout(timer);
  if (clicked.get().key !== undefined) clicked.set({ key: undefined, isFresh: false });
}

window.addEventListener(
  'click',
  ({ target, detail }) => {
    leave();
    const key = rowKeyOf(target);
    // A key clicks too, and says so.
    if (!key || detail === 0) return;
    clicked.set({ key, isFresh: true });
    timer = setTimeout(() => clicked.set({ isFresh: false }), STEADY_MS);
  },
  { capture: true },
);
window.addEventListener('pointermove', ({ target }) => rowKeyOf(target) !== clicked.get().key && leave());
window.addEventListener('wheel', leave, { passive: true });
window.addEventListener('keydown', ({ key }) => MODIFIERS.includes(key) || leave(), { capture: true });

/**
 * The messages of a list, in which no row moves away from under a pointer that has just clicked. A letter that leaves the
 * list because it was opened or marked keeps its row until the pointer is elsewhere. For a moment nothing moves at all.
 * `known` has the present state of letters that a filter has taken out.
 */
export function useSteadyRows(
  messages: readonly OpenMessage[],
  known: readonly MessageSummary[],
): readonly OpenMessage[] {
  const { key, isFresh } = useSyncExternalStore(clicked.subscribe, clicked.get);
  const shown = useRef(messages);
  const rows = useMemo(
    () =>
      key === undefined ? messages : withClickedRow(messages, { before: shown.current, known, key, isFresh }),
    [messages, known, key, isFresh],
  );
  useLayoutEffect(() => {
    shown.current = rows;
  }, [rows]);
  return rows;
}

type Click = {
  before: readonly OpenMessage[];
  known: readonly MessageSummary[];
  key: string;
  isFresh: boolean;
};

function withClickedRow(messages: readonly OpenMessage[], { before, known, key, isFresh }: Click) {
  const place = before.findIndex((message) => messageKey(message) === key);
  // Another list has taken the place of the one that was clicked.
  if (place < 0) return messages;
  const present = new Map([...known, ...messages].map((message) => [messageKey(message), message]));
  if (isFresh) return before.map((message) => present.get(messageKey(message)) ?? message);
  const listed = new Map(messages.map((message, index) => [messageKey(message), index]));
  if (listed.has(key)) return messages;
  const next = before.slice(place + 1).find((message) => listed.has(messageKey(message)));
  const row = present.get(key) ?? before[place];
  if (!row) return messages;
  return messages.toSpliced((next && listed.get(messageKey(next))) ?? messages.length, 0, row);
}
