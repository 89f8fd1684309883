import { setTimeout as delay } from 'node:timers/promises';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { mailAccessThrough, perform } from '../mail/access/mail-access-through.ts';

/** Background work waits at most this long, so that a server that doesn't answer can't stop it. */
const PATIENCE_MS = 5_000;

/** Wraps the mail servers for the user's requests, so that background work can let those go first. */
export function createUserFirst(remoteMail: MailAccess) {
  const asked = new Set<Promise<unknown>>();

  const askedMail = mailAccessThrough((...question) => {
    const answer = perform(remoteMail, ...question);
    asked.add(answer);
    const forget = () => asked.delete(answer);
    answer.then(forget, forget);
    return answer;
  });

  return {
    askedMail,
    /** Waits while a request of the user is running, but at most `PATIENCE_MS`. */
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
