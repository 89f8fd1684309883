import type { MailFolder } from '../../shared/mail/folder.ts';

/**
 * Call it while the entry of a mailbox or folder still exists. The returned function finds the entry's successor: the
 * same folder, also under its new name or place, or else the next entry. `folders` are all folders, because only those in
 * sight have entries.
 */
export function successorOf(
  entry: Element | null,
  folders: readonly MailFolder[] = [],
): () => HTMLElement | undefined {
  const pane = entry?.closest('[data-pane=rail], [data-pane=folders]');
  const entries = () =>
    [...(pane?.querySelectorAll<HTMLElement>('button') ?? [])].filter(
      ({ className }) => className === entry?.className,
    );
  const before = entries();
  const names = new Set(before.map(({ title }) => title));
  const isNew = ({ title }: HTMLElement) => !names.has(title) && !folders.some(({ path }) => path === title);
  const index = entry instanceof HTMLElement ? before.indexOf(entry) : -1;
  return () => {
    const now = index < 0 ? [] : entries();
    // React draws an entry anew when a folder above it comes or goes.
    const same = now.find(({ title }) => title === before[index]?.title);
    const next = same ?? now.find(isNew) ?? now[index] ?? now.at(-1);
    return next?.checkVisibility() ? next : undefined;
  };
}
