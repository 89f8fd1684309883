import { setTimeout as delay } from 'node:timers/promises';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { mailAccessThrough, perform } from '../mail/access/mail-access-through.ts';

/** Background work waits at most this long, so that a server that doesn't answer can't stop it. */
const PATIENCE_MS = 5_000;
const TICK_MS = 50;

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
    /**
     * Waits for those requests of the user that are running now, but at most `PATIENCE_MS`. Returns at once when `isAwaited`
     * says that one of them needs the connection of the waiting work, because both would wait for each other.
     */
    async myTurn(isAwaited = () => false): Promise<void> {
      const urgent = [...asked];
      const latest = performance.now() + PATIENCE_MS;
      const mustWait = () => urgent.some((answer) => asked.has(answer)) && performance.now() < latest;
      while (mustWait() && !isAwaited()) await delay(TICK_MS);
    },
  };
}
