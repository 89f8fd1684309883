import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createPageFiles } from './page-files.ts';

let parent: string;
beforeAll(async () => {
  parent = await mkdtemp(join(tmpdir(), 'velmora-page-'));
  await mkdir(join(parent, 'page/folder.js'), { recursive: true });
  await writeFile(join(parent, 'page/index.html'), '<p>Почта</p>');
  await writeFile(join(parent, 'page/notes.TXT'), 'x');
  await writeFile(join(parent, 'page/UPPER.JS'), 'x');
  await writeFile(join(parent, 'page-secret.js'), 'secret');
});
afterAll(() => rm(parent, { recursive: true }));

test.each([
  { path: '/', status: 200, body: '<p>Почта</p>' },
  { path: '/index.html', status: 200, body: '<p>Почта</p>' },
  { path: '/..%2Fpage-secret.js', status: 403, body: 'Forbidden' },
  { path: '/a/..%2F..%2Fpage-secret.js', status: 403, body: 'Forbidden' },
  { path: '/%zz.js', status: 404, body: 'Not found' },
  { path: '/missing.js', status: 404, body: 'Not found' },
  { path: '/folder.js', status: 404, body: 'Not found' },
  { path: '/UPPER.JS', status: 404, body: 'Not found' },
  { path: '/notes.TXT', status: 404, body: 'Not found' },
  { path: '/index.html', method: 'POST', status: 403, body: 'Forbidden' },
  { path: '/index.html', host: 'other', status: 403, body: 'Forbidden' },
])('$path ($method $host) is answered with $status', async ({ status, body, ...request }) => {
  const answer = await createPageFiles(join(parent, 'page'))({ method: 'GET', host: 'app', ...request });
  expect({ status: answer.status, body: answer.body.toString() }).toEqual({ status, body });
});
