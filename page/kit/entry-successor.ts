/**
 * Answers how to find what has taken the place of an entry among the mailboxes and folders. A folder that got another name
 * is a new entry, and may stand elsewhere. After one that was deleted comes the next.
 */
export function successorOf(entry: Element | null): () => HTMLElement | undefined {
  const pane = entry?.closest('[data-pane=rail], [data-pane=folders]');
  const entries = () =>
    [...(pane?.querySelectorAll<HTMLElement>('button') ?? [])].filter(
      ({ className }) => className === entry?.className,
    );
  const before = entries();
  const names = new Set(before.map(({ title }) => title));
  const index = entry instanceof HTMLElement ? before.indexOf(entry) : -1;
  return () => {
    const now = index < 0 ? [] : entries();
    const next = now.find(({ title }) => !names.has(title)) ?? now[index] ?? now.at(-1);
    return next?.checkVisibility() ? next : undefined;
  };
}
