import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { AccountNotes } from './account-notes.ts';

const HOUR_MS = 3_600_000;
const HOURS = 24;
/**
 * Google lets a mailbox send 2,500 MB a day to all programs together, and then locks all of them out for hours. Two computers
 * may download at once, and the user reads meanwhile.
 */
const DAILY_BYTES = { history: 1_200_000_000, arrived: 1_500_000_000 };
const GOOGLE_SERVER = /(?:^|\.)(?:gmail|googlemail)\.com$/i;

/** How much one account may still download today. */
export type Allowance = {
  spend(bytes: number): void;
  isUsedUp(letters: keyof typeof DAILY_BYTES): boolean;
  /** Notes what was spent for the next start of the program. */
  save(): Promise<void>;
};

/** Keeps the download of a mailbox below what its provider allows in a day. */
export function createDailyTraffic(notes: AccountNotes) {
  return async (account: MailAccount): Promise<Allowance | undefined> => {
    if (account.provider !== 'gmail' && !GOOGLE_SERVER.test(account.imap?.host ?? '')) return undefined;
    const { traffic: stored = {} } = await notes.read(account.id);
    const now = Math.floor(Date.now() / HOUR_MS);
    // Hours to come were noted before the clock was set back.
    const recent = Object.entries(stored).filter(([hour]) => Math.abs(Number(hour) - now) < HOURS);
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
        if (hasSpent) await notes.change(account.id, { traffic });
      },
    };
  };
}
