import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../shared/records.ts';
import { replaceFile } from '../../kit/files/replace-file.ts';
import type { DevToolsSession } from './devtools-pipe.ts';

/** The window's data that survives restarts: the page's local storage and its zoom. */
export type PageStorage = {
  zoom(): number;
  setZoom(factor: number): void;
  /** Fills the local storage of the next page that loads, and then records its changes. */
  follow(session: DevToolsSession, origins: string[]): Promise<void>;
  /** Resolves when all changes are saved. */
  flush(): Promise<void>;
};

const WRITE_DELAY = 500;

/**
 * Stores the page's few settings. The browser stores nothing, because it would also write what the user typed into
 * letters to the disk.
 */
export async function openPageStorage(directory: string): Promise<PageStorage> {
  const file = join(directory, 'page-storage.json');
  const stored = await readStored(file);
  const items = new Map(Object.entries(stored.items));
  let { zoom } = stored;
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  function write() {
    clearTimeout(timer);
    timer = undefined;
    const text = JSON.stringify({ zoom, items: Object.fromEntries(items) });
    // A failure to save pane widths is ignored; the next change saves them again.
    writing = writing.then(() => replaceFile(file, Buffer.from(text))).catch(() => {});
  }

  function changed() {
    timer ??= setTimeout(write, WRITE_DELAY).unref();
  }

  return {
    zoom: () => zoom,
    setZoom(factor) {
      zoom = factor;
      changed();
    },
    async follow(session, origins) {
      const ours = ({ storageId }: { storageId: { isLocalStorage: boolean; storageKey?: string } }) =>
        storageId.isLocalStorage && origins.some((origin) => storageId.storageKey?.startsWith(origin));
      const keep = (event: { storageId: never; key: string; newValue: string }) => {
        if (!ours(event)) return;
        items.set(event.key, event.newValue);
        changed();
      };
      session.on('DOMStorage.domStorageItemAdded', (event) => keep(event as never));
      session.on('DOMStorage.domStorageItemUpdated', (event) => keep(event as never));
      session.on('DOMStorage.domStorageItemRemoved', (event) => {
        if (ours(event) && items.delete(event.key)) changed();
      });
      session.on('DOMStorage.domStorageItemsCleared', (event) => {
        if (!ours(event)) return;
        items.clear();
        changed();
      });
      await Promise.all([
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${fillStorage})(${JSON.stringify(Object.fromEntries(items))}, ${JSON.stringify(origins)});`,
        }),
        session.send('DOMStorage.enable'),
      ]);
    },
    async flush() {
      if (timer) write();
      await writing;
    },
  };
}

/** Runs in the page before its own scripts. A reloaded page keeps its own newer items. */
function fillStorage(items: Record<string, string>, origins: string[]) {
  if (window !== window.top || !origins.includes(location.origin) || sessionStorage.length > 0) return;
  sessionStorage.setItem('velmora-storage', 'filled');
  for (const [key, value] of Object.entries(items)) localStorage.setItem(key, value);
}

async function readStored(file: string): Promise<{ zoom: number; items: Record<string, string> }> {
  try {
    const stored: unknown = JSON.parse(await readFile(file, 'utf8'));
    if (!isRecord(stored)) return { zoom: 1, items: {} };
    const items = isRecord(stored.items) ? Object.entries(stored.items) : [];
    return {
      zoom: typeof stored.zoom === 'number' && stored.zoom > 0 ? stored.zoom : 1,
      items: Object.fromEntries(
        items.filter((item): item is [string, string] => typeof item[1] === 'string'),
      ),
    };
  } catch {
    return { zoom: 1, items: {} }; // Nothing stored yet, or nothing usable: the page starts with its defaults.
  }
}
