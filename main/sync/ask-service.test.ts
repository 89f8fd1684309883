import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { askService } from './ask-service.ts';

test.each([
  {
    what: 'another address is never followed',
    answer: (response: ServerResponse) => response.writeHead(307, { Location: '/elsewhere' }).end(),
    problem: { name: 'TypeError' },
    timeoutMs: 60_000,
  },
  {
    what: 'the rest of an answer is not waited for longer than allowed',
    answer: (response: ServerResponse) => response.writeHead(200).write('{"drafts":'),
    problem: { name: 'TimeoutError' },
    timeoutMs: 1_500,
  },
])('$what', async ({ answer, problem, timeoutMs }) => {
  const asked: unknown[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    answer(response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.closeAllConnections());
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}/v1/vault`;
  const reply = await askService({ fetchImpl: fetch, address, timeoutMs, maxBytes: 100 });
  expect(reply).toMatchObject({ value: undefined, problem });
  expect(asked).toEqual(['/v1/vault']);
});
