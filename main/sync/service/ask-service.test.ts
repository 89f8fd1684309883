import { createServer, type ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { serveLocally } from '../../../tests/serve-locally.ts';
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
  await using service = await serveLocally(server);
  const address = `http://127.0.0.1:${service.port}/v1/vault`;
  const reply = await askService({ fetchImpl: fetch, address, timeoutMs, maxBytes: 100 });
  expect(reply).toMatchObject({ status: 0, problem });
  expect(asked).toEqual(['/v1/vault']);
});
