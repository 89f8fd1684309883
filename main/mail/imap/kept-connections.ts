import { setImmediate as otherWork } from 'node:timers/promises';
import { BorneSilence } from './borne-silence.ts';
import type { ImapClient } from './imap-client.ts';
import { isConnectionLimit } from './imap-failure.ts';

/** Longer than the pause between two looks at a mailbox that nobody uses, shorter than any server waits. */
const KEPT_MS = 3 * 60_000;
/** Some servers let a user have only three or four, and the user's other programs and devices need some of them. */
const USUAL_CONNECTIONS = 3;
/** Most questions are answered sooner than another connection is there. */
const SHORT_PATIENCE_MS = 250;
/** How long a question waits for a connection that is in use, where the mailbox has its usual ones. */
const PATIENCE_MS = 1_000;
/** Where the server has refused one more: whoever has the connection may be in the middle of a long letter. */
const LIMIT_PATIENCE_MS = 60_000;
/** A connection that was silent for longer may have ended without a word: in the router, or while the computer slept. */
const TRUSTED_MS = 10_000;

type SignIn = {
  /** Says which server, user and password it is. */
  identity: string;
  create(): ImapClient;
  signal: AbortSignal | undefined;
};
type Resting = {
  client: ImapClient;
  identity: string;
  /** When it was used last, by the wall clock, which goes on while the computer sleeps. */
  since: number;
  /** Whether it can serve another operation. */
  isReady: Promise<boolean>;
  /** Ends its timers and listeners. */
  stopWatching(): void;
};
type Lent = {
  client: ImapClient;
  /** It has served others before, and may have been lost since. */
  wasKept: boolean;
  giveBack(isUsable: boolean): void;
};

/** The signed-in connections of all mailboxes. Servers count sign-ins, and take their time over them. */
export class KeptConnections {
  readonly #mailboxes = new Map<string, MailboxConnections>();

  of(accountId: string): MailboxConnections {
    const known = this.#mailboxes.get(accountId) ?? new MailboxConnections();
    this.#mailboxes.set(accountId, known);
    return known;
  }

  /** The account is another one now, or gone. */
  forget(accountId: string): void {
    this.#mailboxes.get(accountId)?.end();
    this.#mailboxes.delete(accountId);
  }

  /** Nobody knows what became of them while the computer slept. */
  forgetAll(): void {
    for (const accountId of this.#mailboxes.keys()) this.forget(accountId);
  }
}

class MailboxConnections {
  readonly #resting: Resting[] = [];
  readonly #waiting = new Set<() => void>();
  /** Those that are in use, and those that rest. */
  readonly #connections = new Set<ImapClient>();
  #most = USUAL_CONNECTIONS;
  readonly #borneSilence = new BorneSilence();
  /** The server has refused one more. */
  #isLimited = false;
  #hasEnded = false;

  /** Lends a connection to one user at a time. One that is to change something is asked whether it is still there. */
  async take(signIn: SignIn, isForChange: boolean): Promise<Lent> {
    const began = performance.now();
    for (;;) {
      const kept = await this.#takeResting(signIn, isForChange);
      if (kept) return this.#lend(kept, signIn.identity, true);
      const patience = began + this.#patience - performance.now();
      if (this.#connections.size > 0 && patience > 0) {
        await this.#oneIsFree(patience, signIn.signal);
        continue;
      }
      try {
        return this.#lend(await this.#open(signIn), signIn.identity, false);
      } catch (error) {
        // Closed from here it looks as if the server had hung up.
        signIn.signal?.throwIfAborted();
        const isOver = performance.now() - began >= LIMIT_PATIENCE_MS;
        if (isOver || this.#connections.size === 0 || !isConnectionLimit(error)) throw error;
        this.#most = this.#connections.size;
        this.#isLimited = true;
      }
    }
  }

  /** Somebody waits for one that is in use, because the server allows no more. */
  get isAwaited(): boolean {
    return this.#isLimited && this.#waiting.size > 0;
  }

  get #patience(): number {
    if (this.#connections.size < this.#most) return SHORT_PATIENCE_MS;
    return this.#isLimited ? LIMIT_PATIENCE_MS : PATIENCE_MS;
  }

  /** Ends those that nobody uses; the others end after their use. */
  end(): void {
    this.#hasEnded = true;
    this.closeResting();
  }

  closeResting(): void {
    for (const { client, stopWatching } of this.#resting.splice(0)) {
      stopWatching();
      void this.#close(client);
    }
  }

  async #takeResting({ identity, signal }: SignIn, isForChange: boolean): Promise<ImapClient | undefined> {
    for (;;) {
      // The last one that was used is the likeliest to be there still, and the others may end.
      const kept = this.#resting.pop();
      if (!kept) return undefined;
      const { client, since, isReady, stopWatching } = kept;
      stopWatching();
      const isTrusted = Math.abs(Date.now() - since) < TRUSTED_MS;
      const isUsable =
        kept.identity === identity &&
        (await closedBy(signal, client, async () => {
          if (!(await isReady) || !client.isOpen) return false;
          if (isForChange) return client.answers();
          // Asked along with whatever else is asked. Without an answer the connection is closed, and another one begins again.
          if (!isTrusted) void client.answers();
          return true;
        }));
      if (isUsable) return client;
      await this.#close(client);
      signal?.throwIfAborted();
      // What has rested for longer is no better.
      this.closeResting();
    }
  }

  async #open({ create, signal }: SignIn): Promise<ImapClient> {
    const client = create();
    this.#connections.add(client);
    try {
      await closedBy(signal, client, () => client.connect());
      signal?.throwIfAborted();
      if (this.#connections.size > this.#most) {
        this.#isLimited = false;
        this.#most = Math.min(this.#connections.size, USUAL_CONNECTIONS);
      }
      return client;
    } catch (error) {
      await this.#close(client);
      throw error;
    }
  }

  #lend(client: ImapClient, identity: string, wasKept: boolean): Lent {
    const giveBack = (isUsable: boolean) => {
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
    // Whoever used it last gets the answer first.
    const isReady = otherWork().then(() => client.leaveFolder());
    const began = Date.now();
    const end = setTimeout(() => this.#drop(kept), KEPT_MS).unref();
    const { pauseMs } = this.#borneSilence;
    const signs = pauseMs && setInterval(() => void this.#giveSign(kept), pauseMs).unref();
    const stopListening = client.onHangUp(() => {
      this.#borneSilence.noteHangUp(began, kept.since);
      this.#drop(kept);
    });
    const stopWatching = () => {
      clearTimeout(end);
      clearInterval(signs);
      stopListening();
    };
    const kept: Resting = { client, identity, since: began, isReady, stopWatching };
    this.#resting.push(kept);
    void isReady.then((isUsable) => isUsable || this.#drop(kept));
  }

  async #giveSign(kept: Resting): Promise<void> {
    if (await kept.client.answers()) kept.since = Date.now();
    else this.#drop(kept);
  }

  #drop(kept: Resting): void {
    const index = this.#resting.indexOf(kept);
    if (index === -1) return;
    this.#resting.splice(index, 1);
    kept.stopWatching();
    void this.#close(kept.client);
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

/** Closes the connection as soon as the work is cancelled: a server may never answer. */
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
