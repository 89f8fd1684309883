import { refusalOf } from '../kit/mail-refusal.ts';
import { createGrowingPauses } from '../kit/waiting/growing-pauses.ts';
import type { ImapSettings } from './mail-connection.ts';

/** The server, the user name and the password or token. */
export type Credentials = Pick<ImapSettings, 'host' | 'port' | 'auth'>;

/** Usual hosts lock out a whole address after five wrong sign-ins within ten minutes. */
const FIRST_PAUSE_MS = 30_000;
const LONGEST_PAUSE_MS = 15 * 60_000;

/**
 * Remembers the sign-ins that servers have refused. A wrong password isn't tried again, and after a limit or a problem
 * of the server the pauses grow. A changed password, a new token or another server is another sign-in.
 */
export class RefusedSignIns {
  readonly #errors = new Map<string, unknown>();
  #pauses = createGrowingPauses(FIRST_PAUSE_MS, LONGEST_PAUSE_MS);

  /** Fails with the server's earlier refusal if it isn't time to try again. */
  check(credentials: Credentials): void {
    const key = keyOf(credentials);
    const error = this.#errors.get(key);
    if (refusalOf(error) === 'sign-in' || !this.#pauses.isOver(key)) throw error;
  }

  /** Notes how a sign-in has ended. Failures of the network and of `check` change nothing. */
  note(credentials: Credentials, error?: unknown): void {
    const key = keyOf(credentials);
    if (error !== undefined && this.#errors.get(key) === error) return;
    const refusal = refusalOf(error);
    if (refusal === 'sign-in' || refusal === 'for now') {
      this.#errors.set(key, error);
      this.#pauses.begin(key);
    } else if (refusal || error === undefined) {
      this.#errors.delete(key);
      this.#pauses.forget(key);
    }
  }

  /** Called when the user asks for mail, who may have changed something at the provider. */
  forgetAll(): void {
    this.#errors.clear();
    this.#pauses = createGrowingPauses(FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
  }
}

const keyOf = ({ host, port, auth }: Credentials) => JSON.stringify([host, port, auth]);
