import { createServer } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { askService } from '../../main/sync/service/ask-service.ts';
import { collectGarbage } from '../collect-garbage.ts';
import { serveLocally } from '../serve-locally.ts';

/** Tests what the program expects of any implementation of `fetch`. */
export function testFetchContract(start: () => Promise<typeof fetch>) {
  const cancelled = () => {
    const caller = new AbortController();
    setTimeout(() => caller.abort(new DOMException('Отменено', 'AbortError')), 1_000);
    return caller.signal;
  };

  test.each([
    { what: 'a deadline', limit: () => ({ timeoutMs: 1_000 }), name: 'TimeoutError' },
    { what: 'the user', limit: () => ({ timeoutMs: 60_000, signal: cancelled() }), name: 'AbortError' },
  ])('$what ends an answer that stops half-way, whatever memory was freed meanwhile', async (example) => {
    const fetchImpl = await start();
    const server = createServer((_, response) => response.writeHead(200).write('{"drafts":'));
    await using service = await serveLocally(server);
    const address = `http://127.0.0.1:${service.port}/`;
    const replies = Promise.all(
      Array.from({ length: 5 }, () => askService({ fetchImpl, address, maxBytes: 100, ...example.limit() })),
    );
    for (let round = 0; round < 5; round += 1) {
      await pause(100);
      collectGarbage();
    }
    for (const reply of await replies) expect(reply).toMatchObject({ problem: { name: example.name } });
  });
}
