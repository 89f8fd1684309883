import type { GmailArchiveSource } from './archive-source.ts';

/** Gmail allows 15,000 units per user and minute. The rest is left for the user's own actions. */
const UNITS_PER_MINUTE = 10_000;
const LETTER = 5;
const OVERVIEW = 2;

/** Counts the quota units of the download, so that it is spread over time instead of reaching Gmail's limit. */
export function createGmailQuota(mail: GmailArchiveSource, unitsPerMinute = UNITS_PER_MINUTE) {
  const restUntil = new Map<string, number>();
  function spend(accountId: string, units: number): void {
    const from = Math.max(performance.now(), restUntil.get(accountId) ?? 0);
    restUntil.set(accountId, from + (units * 60_000) / unitsPerMinute);
  }
  const counted: GmailArchiveSource = {
    archiveCatalog(account, signal) {
      spend(account.id, OVERVIEW);
      return mail.archiveCatalog(account, signal);
    },
    async archivePage(account, request, signal) {
      const page = await mail.archivePage(account, request, signal);
      spend(account.id, LETTER * (1 + page.messages.length));
      return page;
    },
    archiveChanges(account, request, signal) {
      spend(account.id, OVERVIEW);
      return mail.archiveChanges(account, request, signal);
    },
    archiveInspect(account, request, signal) {
      spend(account.id, LETTER * request.ids.length);
      return mail.archiveInspect(account, request, signal);
    },
    archiveRaw(account, message, signal) {
      spend(account.id, LETTER);
      return mail.archiveRaw(account, message, signal);
    },
  };
  return {
    mail: counted,
    /** Returns when the next request is allowed, by `performance.now`. */
    restUntil: (accountId: string) => restUntil.get(accountId) ?? 0,
  };
}
