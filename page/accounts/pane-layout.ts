export const LIST_PANE_BREAKPOINT = 680;

/** The width of the page in its own pixels, whatever its zoom. */
export function measureWorkspaceWidth(): number {
  const width = Number.parseFloat(getComputedStyle(document.body).width);
  return Number.isNaN(width) ? document.documentElement.clientWidth : width;
}

/** Whether the list and the reader take turns instead of standing side by side. */
export function isNarrowLayout(): boolean {
  return measureWorkspaceWidth() <= LIST_PANE_BREAKPOINT;
}
