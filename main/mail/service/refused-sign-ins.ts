import { refusalOf } from '../../kit/mail-refusal.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { imapFailure } from '../imap/imap-failure.ts';
import type { ImapSettings } from './server-settings.ts';

/** The server, the user name and the password or token. */
export type Credentials = Pick<ImapSettings, 'host' | 'port' | 'auth'>;

const MINUTE = 60_000;
/**
 * The first and the longest pause before the next try. Usual hosts lock out a whole address after five wrong sign-ins
 * within ten minutes. During maintenance some refuse right passwords too, so that a refused one is not given up for good.
 */
const PAUSES_MS = {
  'for now': [MINUTE / 2, 15 * MINUTE],
  'sign-in': [60 * MINUTE, 24 * 60 * MINUTE],
} as const;
/** Exchange accepts a wrong password and refuses all that follows. For some minutes it may do the same with a right one. */
const DOUBT_MS = 15 * MINUTE;

/**
 * Remembers the sign-ins that servers have refused. They are tried again ever more rarely. A changed password, a new
 * token or another server is another sign-in.
 */
export class RefusedSignIns {
  readonly #refused = new Map<string, { error: unknown; pause: number; end: number }>();
  /** Since when the server has accepted these sign-ins and then refused all that followed. */
  readonly #doubtful = new Map<string, number>();

  /** Fails with the server's earlier refusal if it isn't time to try again. */
  check(credentials: Credentials): void {
    const refused = this.#refused.get(keyOf(credentials));
    if (refused && !isPauseOver(refused.end, refused.pause)) throw refused.error;
  }

  /** Notes how a sign-in has ended. Failures of the network and of `check` change nothing. */
  note(credentials: Credentials, error?: unknown): void {
    const key = keyOf(credentials);
    const before = this.#refused.get(key);
    if (error !== undefined && before?.error === error) return;
    const refusal = refusalOf(error);
    if (refusal === 'sign-in' || refusal === 'for now') {
      const [first, longest] = PAUSES_MS[refusal];
      const pause = Math.min(Math.max(first, 2 * (before?.pause ?? 0)), longest);
      this.#refused.set(key, { error, pause, end: Date.now() + pause });
    } else if (refusal || error === undefined) this.#refused.delete(key);
    if (error === undefined) this.#doubtful.delete(key);
  }

  /** Notes that the server has refused an accepted sign-in afterwards. Returns the error to report. */
  noteLate(credentials: Credentials, refusal: unknown): unknown {
    const key = keyOf(credentials);
    const now = Date.now();
    const since = this.#doubtful.get(key) ?? now;
    this.#doubtful.set(key, since);
    const lasted = now - since;
    if (lasted >= DOUBT_MS) {
      this.note(credentials, refusal);
      return refusal;
    }
    const error = imapFailure({ serverResponseCode: 'UNAVAILABLE' });
    // The next try waits for as long as this has lasted, so that a single refusal delays nothing.
    this.#refused.set(key, { error, pause: lasted, end: now + lasted });
    return error;
  }

  /** Called when the user asks for mail, who may have changed something at the provider. */
  forgetAll(): void {
    this.#refused.clear();
  }
}

const keyOf = ({ host, port, auth }: Credentials) => JSON.stringify([host, port, auth]);
