import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { expect, test } from 'vitest';
import { followEnvironmentProxy } from './environment-proxy.ts';

test('requests use the proxy from the environment, except those to this computer', async () => {
  await using web = createServer((_, response) => response.end('Готово')).listen(0);
  await once(web, 'listening');
  const { port } = web.address() as AddressInfo;
  const asked: (string | undefined)[] = [];
  await using proxy = createServer().listen(0, '127.0.0.1');
  proxy.on('connect', ({ url }, socket) => {
    asked.push(url);
    const target = connect(port, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
      socket.pipe(target).pipe(socket);
    });
  });
  await once(proxy, 'listening');

  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const stop = followEnvironmentProxy({
    HTTP_PROXY: address,
    https_proxy: `http://${address}`,
    NO_PROXY: 'intranet.test',
  });
  const ask = async (host: string) =>
    (await fetch(`http://${host}:${port}/`, { headers: { Connection: 'close' } })).text();
  try {
    expect(await ask('sync.service.test')).toBe('Готово');
    expect(await ask('127.0.0.1')).toBe('Готово');
    expect(await ask('[::1]')).toBe('Готово');
    expect(await ask('localhost')).toBe('Готово');
    await expect(ask('intranet.test')).rejects.toThrow('fetch failed');
  } finally {
    stop();
  }
  followEnvironmentProxy({ http_proxy: address, no_proxy: '*' });
  await expect(ask('sync.service.test')).rejects.toThrow('fetch failed');
  expect(asked).toEqual([`sync.service.test:${port}`]);
});
