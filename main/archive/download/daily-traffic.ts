import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import { intactRecord } from './intact-record.ts';

const HOUR_MS = 3_600_000;
const HOURS = 24;
/**
 * Google allows 2,500 MB of downloads per mailbox and day for all programs together, and then locks all of them out
 * for hours. These limits leave room for a second computer and for the user's own reading.
 */
const DAILY_BYTES = { history: 1_200_000_000, arrived: 1_500_000_000 };
const GOOGLE_SERVER = /(?:^|\.)(?:gmail|googlemail)\.com$/i;

/** The amount that one account may still download today. */
export type Allowance = {
  spend(bytes: number): void;
  isUsedUp(letters: keyof typeof DAILY_BYTES): boolean;
  /** Stores the used amount for the next start. */
  save(): Promise<void>;
};

/** The bytes downloaded in each of the last hours. The keys are hours since 1970. */
export type Traffic = Record<string, number>;

/** Keeps a mailbox's download below the provider's daily limit. */
export function createDailyTraffic(archive: Pick<MailArchive, 'getSyncCheckpoint' | 'setSyncCheckpoint'>) {
  return async (account: MailAccount): Promise<Allowance | undefined> => {
    if (account.provider !== 'gmail' && !GOOGLE_SERVER.test(account.imap?.host ?? '')) return undefined;
    const noted = (await intactRecord(archive.getSyncCheckpoint(account.id))) as { traffic?: Traffic } | null;
    const now = Math.floor(Date.now() / HOUR_MS);
    // After the clock was set back, recorded hours may lie in the future. Nearby ones still count.
    const recent = Object.entries(noted?.traffic ?? {}).filter(
      ([hour]) => Math.abs(Number(hour) - now) < HOURS,
    );
    const traffic = Object.fromEntries(recent);
    let hasSpent = false;
    return {
      spend(bytes) {
        traffic[now] = (traffic[now] ?? 0) + bytes;
        hasSpent ||= bytes > 0;
      },
      isUsedUp(letters) {
        return Object.values(traffic).reduce((sum, bytes) => sum + bytes, 0) >= DAILY_BYTES[letters];
      },
      async save() {
        if (hasSpent) await archive.setSyncCheckpoint(account.id, { traffic });
      },
    };
  };
}
