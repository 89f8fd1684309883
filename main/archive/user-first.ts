import { setTimeout as delay } from 'node:timers/promises';
import type { MailProvider } from '../mail/mail-provider.ts';
import { mailProviderThrough, perform } from '../mail/mail-provider-through.ts';

/** A server that doesn't answer the user must not stop the background work for ever. */
const PATIENCE_MS = 5_000;

/** The mail servers as the user asks them, and a way for the background work to let those questions go first. */
export function createUserFirst(remoteMail: MailProvider) {
  const asked = new Set<Promise<unknown>>();

  const askedMail = mailProviderThrough((...question) => {
    const answer = perform(remoteMail, ...question);
    asked.add(answer);
    const forget = () => asked.delete(answer);
    answer.then(forget, forget);
    return answer;
  });

  return {
    askedMail,
    /** Waits while the user waits for a server. */
    async myTurn(): Promise<void> {
      if (asked.size === 0) return;
      const patience = new AbortController();
      const { signal } = patience;
      await Promise.race([
        Promise.allSettled(asked),
        delay(PATIENCE_MS, undefined, { signal }).catch(() => {}),
      ]);
      patience.abort();
    },
  };
}
