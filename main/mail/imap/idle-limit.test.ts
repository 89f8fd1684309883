import { expect, test, vi } from 'vitest';
import type { ImapClient } from './imap-client.ts';
import { KeptConnections } from './kept-connections.ts';

const LOOK_EVERY_MS = 30_000;
const LOOKS_IN_AN_HOUR = 120;

/** A server that closes connections after a period without commands. */
function impatientServer(patienceMs: number) {
  const counts = { signIns: 0, questions: 0 };
  function create(): ImapClient {
    let isOpen = true;
    let hangUp = () => {};
    let timer: NodeJS.Timeout | undefined;
    const ask = async () => {
      counts.questions += 1;
      clearTimeout(timer);
      timer = setTimeout(() => {
        isOpen = false;
        hangUp();
      }, patienceMs);
      return isOpen;
    };
    const client: Partial<ImapClient> = {
      async connect() {
        counts.signIns += 1;
        await ask();
      },
      leaveFolder: ask,
      answers: ask,
      async logout() {
        clearTimeout(timer);
      },
      onHangUp(listener) {
        hangUp = listener;
        return () => {
          hangUp = () => {};
        };
      },
    };
    return Object.defineProperty(client as ImapClient, 'isOpen', { get: () => isOpen });
  }
  return { counts, create };
}

test.each([
  { patienceMs: 10_000, signIns: 3, maxQuestions: 800 },
  { patienceMs: 1_800_000, signIns: 1, maxQuestions: 400 },
  // A server that closes connections after every command gets no keep-alives.
  { patienceMs: 100, signIns: LOOKS_IN_AN_HOUR, maxQuestions: 400 },
])('a server with an idle timeout of $patienceMs ms gets $signIns sign-ins an hour', async (expected) => {
  vi.useFakeTimers();
  try {
    const { counts, create } = impatientServer(expected.patienceMs);
    const connections = new KeptConnections().of('anna');
    const credentials = { host: 'localhost', port: 993, auth: { user: 'anna', pass: 'secret' } };
    const signIn = { identity: 'anna', credentials, create, signal: undefined };
    for (let look = 0; look < LOOKS_IN_AN_HOUR; look += 1) {
      const { giveBack } = await connections.take(signIn, false);
      giveBack(true);
      await vi.advanceTimersByTimeAsync(LOOK_EVERY_MS);
    }
    expect(counts.signIns).toBe(expected.signIns);
    expect(counts.questions).toBeLessThan(expected.maxQuestions);
  } finally {
    vi.useRealTimers();
  }
});
