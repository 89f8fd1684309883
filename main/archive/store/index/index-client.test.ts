/*
 * Runs two indexes side by side in a temporary folder and closes one. A later request to that one
 * must fail without creating its database again, while the other keeps answering.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startIndex } from './index-client.ts';

test("a late request doesn't reopen a closed index while another one is open", async () => {
  const directory = await mkdtemp(join(tmpdir(), 'velmora-index-'));
  const start = (name: string) => startIndex({ path: join(directory, name), isDateOrdered: false }, () => {});
  const [closed, open] = [start('closed.sqlite'), start('open.sqlite')];
  // The answers show that both indexes are running before one is closed.
  for (const { ask } of [closed, open]) expect(await ask('wrappedKey')).toBeUndefined();
  await closed.close();
  // A remaining log file would mean that the database is still open.
  expect(await readdir(directory)).not.toContain('closed.sqlite-wal');
  // With the file gone, reopening the database would create it anew, and the last listing would
  // show it.
  await rm(join(directory, 'closed.sqlite'));
  await expect(closed.ask('wrappedKey')).rejects.toMatchObject({ code: 'ARCHIVE_CLOSED' });
  expect(await open.ask('wrappedKey')).toBeUndefined();
  await open.close();
  expect(await readdir(directory)).toEqual(['open.sqlite']);
  await rm(directory, { recursive: true });
});
