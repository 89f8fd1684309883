import { flushSync } from 'react-dom';
import { focusHome } from '../kit/focus.ts';

/** The few places that actions scroll or focus. */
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

/** Notes how far the list is scrolled. What is answered scrolls it there again once it is back. */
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

/** The open saved search, else the first that can be opened, else the first. */
export function focusSavedSearch(): void {
  showChanges();
  const entry = (state: string) => document.querySelector<HTMLElement>(`[data-saved-search]${state}`);
  (entry('[aria-current]') ?? entry(':not([aria-disabled=true])') ?? entry(''))?.focus();
}

/** On a narrow window a place may be hidden until the change that leads to it is drawn, and takes no focus before. */
function showChanges(): void {
  flushSync(() => {});
}

/** On a narrow window the folders show only when they are asked for. */
export function isSidebarHidden(): boolean {
  return document.getElementById(LANDMARKS.sidebar)?.checkVisibility() === false;
}

/** Where the focus begins in each pane, the best place first. */
const ENTRANCES: Record<string, string[]> = {
  rail: ['[aria-pressed=true]', 'button'],
  folders: ['[aria-current=page]', 'button'],
  messages: ['[data-open] .message-row-open', '.message-row-open', `#${LANDMARKS.heading}`],
  reader: ['button:not(:disabled)'],
};

/** On a narrow window the opened letter covers the row that had the focus. */
export function focusReader(): void {
  document.querySelector<HTMLElement>(`[data-pane=reader] ${ENTRANCES.reader?.[0]}`)?.focus();
}

/** Goes to the next pane or back to the one before, so that a long list needn't be walked through. */
export function focusNextPane(step: 1 | -1): void {
  const panes = [...document.querySelectorAll<HTMLElement>('[data-pane]')];
  const entrances = panes.flatMap((pane) => {
    const places = ENTRANCES[pane.dataset.pane ?? ''] ?? [];
    const entrance = places.map((place) => pane.querySelector<HTMLElement>(place)).find(Boolean);
    return entrance?.checkVisibility() ? [{ pane, entrance }] : [];
  });
  const current = entrances.findIndex(({ pane }) => pane.contains(document.activeElement));
  const next = current < 0 ? 0 : (current + step + entrances.length) % entrances.length;
  entrances[next]?.entrance.focus();
}
