/** The few places that actions scroll or focus. */
export const SCREEN = { list: 'message-list', heading: 'list-heading', search: 'search-field' } as const;

/**
 * Does nothing while the list isn't in the document.
 */
export function scrollListToTop(): void {
  document.getElementById(SCREEN.list)?.scrollTo({ top: 0 });
}

/**
 * Works only if the element can take focus, for example through a `tabindex`.
 */
export function focusListHeading(): void {
  document.getElementById(SCREEN.heading)?.focus();
}

export function focusSearchField(): void {
  document.getElementById(SCREEN.search)?.focus();
}
