import { setImmediate as otherWork } from 'node:timers/promises';
import { errorCode } from '../../../shared/user-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { type Credentials, RefusedSignIns } from '../service/refused-sign-ins.ts';
import type { ImapClient } from './imap-client.ts';

/** Longer than the interval between checks of an idle mailbox, shorter than any server's timeout. */
const KEPT_MS = 3 * 60_000;
/** Some servers allow only three or four connections per user, and other programs and devices need some of them. */
const USUAL_CONNECTIONS = 3;
/** How long to wait before opening another connection. Most commands finish sooner than a new sign-in. */
const SHORT_PATIENCE_MS = 250;
/** How long to wait for a first sign-in, so that a wrong password is tried only once. Servers delay that answer. */
const SIGN_IN_MS = 3_000;
/** How long to wait for a connection if the mailbox already has the usual number. */
const PATIENCE_MS = 1_000;
/** How long to wait after the server has refused another connection. The present ones may be transferring a long letter. */
const LIMIT_PATIENCE_MS = 60_000;
/** A connection that was idle for longer may be dead, for example after a router timeout or sleep. */
const TRUSTED_MS = 10_000;

type SignIn = {
  /** Identifies the server, the user and the password. */
  identity: string;
  credentials: Credentials;
  create(): ImapClient;
  signal: AbortSignal | undefined;
};
type Resting = {
  client: ImapClient;
  identity: string;
  /** When it was last used. Wall clock time, because that includes the computer's sleep. */
  since: number;
  /** Whether it can be used again. */
  isReady: Promise<boolean>;
  /** Closes it when it has been idle for too long. */
  timer: NodeJS.Timeout;
};
type Lent = {
  client: ImapClient;
  /** Whether it was used before. Then it may have been lost since. */
  wasKept: boolean;
  giveBack(isUsable: boolean): void;
};

/** Keeps the signed-in connections of all mailboxes for reuse, because servers limit sign-ins and are slow at them. */
export class KeptConnections {
  readonly refused = new RefusedSignIns();
  readonly #mailboxes = new Map<string, MailboxConnections>();

  of(accountId: string): MailboxConnections {
    const known = this.#mailboxes.get(accountId) ?? new MailboxConnections(this.refused);
    this.#mailboxes.set(accountId, known);
    return known;
  }

  /** Called when the account was changed or removed. */
  forget(accountId: string): void {
    this.#mailboxes.get(accountId)?.end();
    this.#mailboxes.delete(accountId);
  }

  /** Called after the computer has slept, when connections may be dead. */
  forgetAll(): void {
    for (const accountId of this.#mailboxes.keys()) this.forget(accountId);
  }
}

class MailboxConnections {
  readonly #resting: Resting[] = [];
  readonly #waiting = new Set<() => void>();
  /** All connections, both in use and idle. */
  readonly #connections = new Set<ImapClient>();
  #most = USUAL_CONNECTIONS;
  /** Whether the server has refused another connection. */
  #isLimited = false;
  #hasEnded = false;
  /** Until then the others wait for the connection of the first sign-in. */
  #firstIsFreeAt = 0;
  readonly #refused: RefusedSignIns;

  constructor(refused: RefusedSignIns) {
    this.#refused = refused;
  }

  /** Lends a connection for one operation. Before a change, an idle connection is tested first. */
  async take(signIn: SignIn, isForChange: boolean): Promise<Lent> {
    const began = performance.now();
    for (;;) {
      const kept = await this.#takeResting(signIn, isForChange);
      if (kept) return this.#lend(kept, signIn, true);
      const patience = Math.max(began, this.#firstIsFreeAt) + this.#patience - performance.now();
      if (this.#connections.size > 0 && patience > 0) {
        await this.#oneIsFree(patience, signIn.signal);
        continue;
      }
      try {
        return this.#lend(await this.#open(signIn), signIn, false);
      } catch (error) {
        // After a cancellation, the error would look as if the server had closed the connection.
        signIn.signal?.throwIfAborted();
        const isOver = performance.now() - began >= LIMIT_PATIENCE_MS;
        if (isOver || this.#openCount === 0 || !mayBeLimit(error)) throw error;
        this.#most = this.#openCount;
        this.#isLimited = true;
      }
    }
  }

  /** Whether a request is waiting for a connection because the server allows no more. */
  get isAwaited(): boolean {
    return this.#isLimited && this.#waiting.size > 0;
  }

  get #openCount(): number {
    return [...this.#connections].filter(({ isOpen }) => isOpen).length;
  }

  get #patience(): number {
    if (this.#connections.size < this.#most) return SHORT_PATIENCE_MS;
    return this.#isLimited ? LIMIT_PATIENCE_MS : PATIENCE_MS;
  }

  /** Closes idle connections now, and the others after their use. */
  end(): void {
    this.#hasEnded = true;
    this.closeResting();
  }

  closeResting(): void {
    for (const { client, timer } of this.#resting.splice(0)) {
      clearTimeout(timer);
      void this.#close(client);
    }
  }

  async #takeResting({ identity, signal }: SignIn, isForChange: boolean): Promise<ImapClient | undefined> {
    for (;;) {
      // The connection used last is the most likely to be alive. The others may time out.
      const kept = this.#resting.pop();
      if (!kept) return undefined;
      const { client, since, isReady, timer } = kept;
      clearTimeout(timer);
      const isTrusted = Math.abs(Date.now() - since) < TRUSTED_MS;
      const isUsable =
        kept.identity === identity &&
        (await closedBy(signal, client, async () => {
          if (!(await isReady) || !client.isOpen) return false;
          if (isForChange) return client.answers();
          // Tested in parallel with the operation. Without an answer the connection is closed, and the operation
          // starts again on another one.
          if (!isTrusted) void client.answers();
          return true;
        }));
      if (isUsable) return client;
      await this.#close(client);
      signal?.throwIfAborted();
      // Connections that were idle for longer are probably dead too.
      this.closeResting();
    }
  }

  async #open({ credentials, create, signal }: SignIn): Promise<ImapClient> {
    const client = create();
    this.#connections.add(client);
    const began = performance.now();
    if (this.#openCount === 0) this.#firstIsFreeAt = began + SIGN_IN_MS;
    try {
      this.#refused.check(credentials);
      await closedBy(signal, client, () => client.connect());
      if (this.#openCount === 1) {
        // Another sign-in takes as long as this one, and most commands finish sooner.
        this.#firstIsFreeAt = 2 * performance.now() - began;
        for (const wake of this.#waiting) wake();
      }
      signal?.throwIfAborted();
      if (this.#connections.size > this.#most) {
        this.#isLimited = false;
        this.#most = Math.min(this.#connections.size, USUAL_CONNECTIONS);
      }
      return client;
    } catch (error) {
      await this.#close(client);
      if (this.#openCount === 0 || !mayBeLimit(error)) this.#refused.note(credentials, error);
      throw error;
    }
  }

  #lend(client: ImapClient, { identity, credentials }: SignIn, wasKept: boolean): Lent {
    const giveBack = (isUsable: boolean) => {
      // Exchange refuses a wrong password only after the sign-in.
      if (isUsable && !wasKept) this.#refused.note(credentials);
      const isSurplus = this.#connections.size > USUAL_CONNECTIONS && this.#waiting.size === 0;
      if (!isUsable || isSurplus || this.#hasEnded) {
        void this.#close(client);
        return;
      }
      this.#rest(client, identity);
      this.#wakeNext();
    };
    return { client, wasKept, giveBack };
  }

  #rest(client: ImapClient, identity: string): void {
    // Delayed, so that the previous user gets its result first.
    const isReady = otherWork().then(() => client.leaveFolder());
    const timer = setTimeout(() => {
      this.#resting.splice(this.#resting.indexOf(kept), 1);
      void this.#close(client);
    }, KEPT_MS).unref();
    const kept: Resting = { client, identity, since: Date.now(), isReady, timer };
    this.#resting.push(kept);
  }

  async #close(client: ImapClient): Promise<void> {
    await client.logout();
    this.#connections.delete(client);
    this.#wakeNext();
  }

  #wakeNext(): void {
    const [next] = this.#waiting;
    next?.();
  }

  async #oneIsFree(patience: number, signal: AbortSignal | undefined): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, patience);
    const wake = () => {
      this.#waiting.delete(wake);
      resolve();
    };
    this.#waiting.add(wake);
    signal?.addEventListener('abort', wake);
    await promise;
    clearTimeout(timer);
    this.#waiting.delete(wake);
    signal?.removeEventListener('abort', wake);
    signal?.throwIfAborted();
  }
}

/**
 * Whether the server may only accept no further connection, so that an existing one still works. Some servers just close
 * the new one.
 */
function mayBeLimit(error: unknown): boolean {
  return refusalOf(error) === 'for now' || errorCode(error) === 'NoConnection';
}

/** Closes the connection when the work is cancelled, because the server may never answer. */
export async function closedBy<Result>(
  signal: AbortSignal | undefined,
  client: ImapClient,
  work: () => Promise<Result>,
): Promise<Result> {
  const close = () => client.close();
  if (signal?.aborted) close();
  signal?.addEventListener('abort', close);
  try {
    return await work();
  } finally {
    signal?.removeEventListener('abort', close);
  }
}
