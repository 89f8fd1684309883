import { useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { createStore } from '../kit/store.ts';
import { messageKey } from '../model/message-keys.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';

/** For the second click of a double click, and for one that follows because the first seemed to do nothing. */
const STEADY_MS = 2_000;
/** Between the last movement of a hand that aims and its click. */
const AIMING_MS = 700;
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'];

type Pointer = {
  /** The row that was clicked last, as long as the pointer rests on it. */
  key: string | undefined;
  /** The click was a moment ago. */
  isFresh: boolean;
  /** The pointer has just moved over the rows. */
  isAiming: boolean;
};

const pointer = createStore<Pointer>({ key: undefined, isFresh: false, isAiming: false });
let timer: ReturnType<typeof setTimeout> | undefined;
let aimTimer: ReturnType<typeof setTimeout> | undefined;

const rowKeyOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-message]')?.dataset.message : undefined;

function leave(): void {
  clearTimeout(timer);
  if (pointer.get().key !== undefined) pointer.set({ key: undefined, isFresh: false });
}

function aim(isAiming: boolean): void {
  clearTimeout(aimTimer);
  if (isAiming) aimTimer = setTimeout(aim, AIMING_MS, false);
  if (pointer.get().isAiming !== isAiming) pointer.set({ isAiming });
}

window.addEventListener(
  'click',
  ({ target, detail }) => {
    leave();
    const key = rowKeyOf(target);
    // A key clicks too, and says so.
    if (!key || detail === 0) return;
    pointer.set({ key, isFresh: true });
    timer = setTimeout(() => pointer.set({ isFresh: false }), STEADY_MS);
  },
  { capture: true },
);
window.addEventListener('pointermove', ({ target }) => {
  const key = rowKeyOf(target);
  if (key !== pointer.get().key) leave();
  aim(key !== undefined);
});
window.addEventListener('wheel', leave, { passive: true });
window.addEventListener(
  'keydown',
  ({ key }) => {
    if (MODIFIERS.includes(key)) return;
    leave();
    aim(false);
  },
  { capture: true },
);

/**
 * The messages of a list, in which no row moves away from under a pointer that has just clicked or is about to. A letter
 * that leaves the list because it was opened or marked keeps its row until the pointer is elsewhere. For a moment nothing
 * moves at all.
 * `known` has the present state of letters that a filter has taken out.
 */
export function useSteadyRows(
  messages: readonly OpenMessage[],
  known: readonly MessageSummary[],
): readonly OpenMessage[] {
  const { key, isFresh, isAiming } = useSyncExternalStore(pointer.subscribe, pointer.get);
  const shown = useRef(messages);
  const rows = useMemo(() => {
    const before = shown.current;
    if (isAiming && !isContinuation(before, messages)) return inOrderOf(before, [...known, ...messages]);
    return key === undefined ? messages : withClickedRow(messages, { before, known, key, isFresh });
  }, [messages, known, key, isFresh, isAiming]);
  useLayoutEffect(() => {
    shown.current = rows;
  }, [rows]);
  return rows;
}

/** Whether every row stays where it is. */
const isContinuation = (before: readonly OpenMessage[], messages: readonly OpenMessage[]) =>
  before.every((message, index) => {
    const present = messages[index];
    return present === message || (present && messageKey(present) === messageKey(message));
  });

function inOrderOf(before: readonly OpenMessage[], present: readonly OpenMessage[]): readonly OpenMessage[] {
  const byKey = new Map(present.map((message) => [messageKey(message), message]));
  return before.map((message) => byKey.get(messageKey(message)) ?? message);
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
  if (isFresh) return inOrderOf(before, [...known, ...messages]);
  const listed = new Map(messages.map((message, index) => [messageKey(message), index]));
  if (listed.has(key)) return messages;
  const next = before.slice(place + 1).find((message) => listed.has(messageKey(message)));
  const row = known.find((message) => messageKey(message) === key) ?? before[place];
  if (!row) return messages;
  return messages.toSpliced((next && listed.get(messageKey(next))) ?? messages.length, 0, row);
}
