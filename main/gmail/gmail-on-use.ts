/*
 * Offers the same methods as the Gmail module, but each one first awaits the shared loader and
 * then passes its arguments on. The import of `createGmail` here is for types only and loads
 * nothing at run time.
 */
import { loadedOnce } from '../kit/waiting/loaded-once.ts';
import type { createGmail } from './gmail.ts';

type Gmail = ReturnType<typeof createGmail>;
/**
 * `mail` is an object that exists only after loading, so here it becomes a method with a promise.
 */
type GmailOnUse = Omit<Gmail, 'mail'> & { mail(): Promise<Gmail['mail']> };

/** Loads the Gmail code at the first use of a Gmail mailbox, because its parser for letters is large. */
export function createGmailOnUse(dependencies: Parameters<typeof createGmail>[0]): GmailOnUse {
  const { get: ready, getIfLoaded } = loadedOnce(async (): Promise<Gmail> => {
    const { createGmail } = await import('./gmail.ts');
    return createGmail(dependencies);
  });
  return {
    mail: async () => (await ready()).mail,
    archiveSource: {
      archiveCatalog: async (...input) => (await ready()).archiveSource.archiveCatalog(...input),
      archivePage: async (...input) => (await ready()).archiveSource.archivePage(...input),
      archiveChanges: async (...input) => (await ready()).archiveSource.archiveChanges(...input),
      archiveInspect: async (...input) => (await ready()).archiveSource.archiveInspect(...input),
      archiveRaw: async (...input) => (await ready()).archiveSource.archiveRaw(...input),
    },
    reminders: {
      reminderEmailId: async (...input) => (await ready()).reminders.reminderEmailId(...input),
      resolveMailReminder: async (...input) => (await ready()).reminders.resolveMailReminder(...input),
    },
    // Asking `ready` here would load the whole module just to close it. Without an instance there
    // is nothing to do.
    close: async () => (await getIfLoaded())?.close(),
  };
}
