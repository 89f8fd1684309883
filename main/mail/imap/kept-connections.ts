import { isDeepStrictEqual } from 'node:util';
import type { ImapSettings } from '../mail-connection.ts';
import type { ImapClient } from './imap-client.ts';

/** Longer than the pause between two steps of a download, shorter than any server waits. */
const KEPT_MS = 2_000;

type Kept = { settings: ImapSettings; client: ImapClient; timer: NodeJS.Timeout };

/** Signed-in connections that are held for a moment, because servers count sign-ins and take their time over them. */
export class KeptConnections {
  readonly #kept = new Set<Kept>();

  keep(settings: ImapSettings, client: ImapClient): void {
    const timer = setTimeout(() => {
      this.#kept.delete(kept);
      void client.logout();
    }, KEPT_MS);
    const kept = { settings, client, timer };
    this.#kept.add(kept);
  }

  /** A connection that was made with the same settings, for one user at a time. */
  take(settings: ImapSettings): ImapClient | undefined {
    for (const kept of this.#kept) {
      if (!kept.client.isOpen || !isDeepStrictEqual(kept.settings, settings)) continue;
      clearTimeout(kept.timer);
      this.#kept.delete(kept);
      return kept.client;
    }
    return undefined;
  }
}
