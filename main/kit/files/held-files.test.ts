/*
 * Checks that replacing a file waits out a short lock on Windows and fails at once elsewhere. The
 * first test passes in the platform and the move, so it runs on any system. The second locks a
 * real file with SQLite and saves over it.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { moveOver } from './held-files.ts';
import { saveFile } from './save-file.ts';

test('only Windows retries a file that another program holds open', async () => {
  let attempts = 0;
  const move = async () => {
    attempts += 1;
    // Three failures use up the delays of 20, 45 and 90 ms, so the fourth attempt succeeds.
    if (attempts < 4) throw Object.assign(new Error('held'), { code: 'EBUSY' });
  };
  await moveOver('a', 'b', { platform: 'win32', move });
  expect(attempts).toBe(4);
  attempts = 0;
  await expect(moveOver('a', 'b', { platform: 'linux', move })).rejects.toThrow('held');
});

test.runIf(process.platform === 'win32')(
  'a file is replaced once another program closes it, otherwise a clear message is shown',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'held-'));
    const path = join(folder, 'договор.pdf');
    // On Windows an open database locks its file against replacing, as other programs do.
    const open = () => new DatabaseSync(path);
    try {
      const reader = open();
      reader.exec('CREATE TABLE page (text)');
      await expect(saveFile(path, Buffer.from('new'))).rejects.toThrow('он открыт в другой программе');
      // The failed save has also removed its temporary file.
      expect(await readdir(folder)).toEqual(['договор.pdf']);

      const saving = saveFile(path, Buffer.from('new'));
      // The retries span at least 335 ms, so attempts remain after the database closes.
      await delay(60);
      reader.close();
      await saving;
      expect(await readFile(path, 'utf8')).toBe('new');
    } finally {
      await rm(folder, { recursive: true });
    }
  },
);
