/** The few places that actions scroll or focus. */
export const SCREEN = {
  sidebar: 'folder-sidebar',
  list: 'message-list',
  heading: 'list-heading',
  search: 'search-field',
} as const;

export function scrollListToTop(): void {
  document.getElementById(SCREEN.list)?.scrollTo({ top: 0 });
}

export function focusListHeading(): void {
  document.getElementById(SCREEN.heading)?.focus();
}

export function focusSearchField(): void {
  document.getElementById(SCREEN.search)?.focus();
}

/** The open saved search, else the first that can be opened, else the first. */
export function focusSavedSearch(): void {
  const entry = (state: string) => document.querySelector<HTMLElement>(`[data-saved-search]${state}`);
  (entry('[aria-current]') ?? entry(':not([aria-disabled=true])') ?? entry(''))?.focus();
}

/** On a narrow window the folders show only when they are asked for. */
export function isSidebarHidden(): boolean {
  return document.getElementById(SCREEN.sidebar)?.checkVisibility() === false;
}
