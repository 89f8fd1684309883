import { flushSync } from 'react-dom';
import { focusHome, isHidden } from '../kit/hands/focus.ts';

/** The ids of elements that actions scroll or focus. */
export const LANDMARKS = {
  sidebar: 'folder-sidebar',
  list: 'message-list',
  listEnd: 'message-list-end',
  heading: 'list-heading',
  search: 'search-field',
} as const;

export function scrollListToTop(): void {
  document.getElementById(LANDMARKS.list)?.scrollTo({ top: 0 });
}

/** Remembers how far the list is scrolled. The returned function restores it. */
export function holdListPlace(): () => void {
  const top = document.getElementById(LANDMARKS.list)?.scrollTop ?? 0;
  return () => {
    showChanges();
    document.getElementById(LANDMARKS.list)?.scrollTo({ top });
  };
}

export function focusListHeading(): void {
  showChanges();
  focusHome();
}

export function focusSearchField(): void {
  showChanges();
  document.getElementById(LANDMARKS.search)?.focus();
}

/** Focuses the open saved search, else the first one that can be opened, else the first. */
export function focusSavedSearch(): void {
  showChanges();
  const entry = (state: string) => document.querySelector<HTMLElement>(`[data-saved-search]${state}`);
  (entry('[aria-current]') ?? entry(':not([aria-disabled=true])') ?? entry(''))?.focus();
}

/** In a narrow window an element may still be hidden, and can't take the focus before the change is drawn. */
function showChanges(): void {
  flushSync(() => {});
}

export function isSidebarHidden(): boolean {
  return isHidden(document.getElementById(LANDMARKS.sidebar));
}

/** The elements that take the focus when a pane is entered, in order of preference. */
const ENTRANCES: Record<string, string[]> = {
  rail: ['[aria-pressed=true]', 'button'],
  folders: ['[aria-current=page]', 'button'],
  messages: [
    '[data-open] .message-row-open',
    '.message-row-open, .message-group > button, .draft-row',
    `#${LANDMARKS.heading}`,
  ],
  reader: ['button:not(:disabled)'],
};

/** In a narrow window the open letter covers the row that had the focus. */
export function focusReader(): void {
  document.querySelector<HTMLElement>(`[data-pane=reader] ${ENTRANCES.reader?.[0]}`)?.focus();
}

/** Moves the focus to the next or previous pane, past all rows of a long list. */
export function focusNextPane(step: 1 | -1): void {
  const panes = [...document.querySelectorAll<HTMLElement>('[data-pane]')];
  const entrances = panes.flatMap((pane) => {
    const places = ENTRANCES[pane.dataset.pane ?? ''] ?? [];
    const entrance = places.map((place) => pane.querySelector<HTMLElement>(place)).find(Boolean);
    return entrance && !isHidden(entrance) ? [{ pane, entrance }] : [];
  });
  const current = entrances.findIndex(({ pane }) => pane.contains(document.activeElement));
  const next = current < 0 ? 0 : (current + step + entrances.length) % entrances.length;
  entrances[next]?.entrance.focus();
}
