/*
 * Kills a program that stores letters, several times over one directory, and checks after each
 * kill that the archive still agrees with what the program reported. Reports printed before the
 * kill fill two sets, which the reopened archive is then compared with, along with letter sizes,
 * storage usage and the number of files on disk.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buffer } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { letterSize, openTestArchive } from '../../../tests/archive/test-archive.ts';
import { createSecretsInMemory } from '../../../tests/secrets-in-memory.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { encryptedBlobBytes } from './message-frames.ts';

const SCRIPT = join(import.meta.dirname, '../../../tests/archive/store-until-killed.ts');
const ROUNDS = 3;

test('a crash at any moment leaves no message duplicated, lost or half stored', async () => {
  const key = randomBytes(32);
  await using test = await openTestArchive({ secrets: createSecretsInMemory({ key }) });
  const stored = new Set<number>();
  const removed = new Set<number>();
  for (let round = 0; round < ROUNDS; round += 1) {
    // The rounds start at UIDs 1, 1001 and 2001 in the same archive, and the sets carry over, so
    // earlier letters are checked again.
    const first = round * 1000 + 1;
    const program = spawn(process.execPath, [SCRIPT, test.directory, key.toString('hex'), String(first)]);
    // Listening starts before the kill, so the exit event can't be missed.
    const ended = once(program, 'exit');
    const lines = createInterface({ input: program.stdout });
    lines.on('line', (line) => (line.startsWith('+') ? stored : removed).add(Number(line.slice(1))));
    await once(lines, 'line');
    await delay(Math.random() * 100);
    program.kill('SIGKILL');
    await ended;

    const archive = await test.reopen();
    const found = new Set<number>();
    for (let beforeUid: number | undefined, hasMore = true; hasMore; ) {
      const page = await archive.listPage('a', 'INBOX', '7', { beforeUid });
      for (const { uid } of page.messages) {
        expect(found.has(uid)).toBe(false);
        found.add(uid);
        const raw = await archive.openRaw(testMessage(uid));
        expect(raw && (await buffer(raw)).length).toBe(letterSize(uid));
        beforeUid = uid;
      }
      hasMore = page.hasMore;
    }
    // A found letter that was never reported is fine, as the kill can fall between storing and
    // printing.
    for (const uid of stored) expect(found.has(uid) || removed.has(uid), `letter ${uid}`).toBe(true);
    const { byAccount } = await archive.storageUsage();
    const sizes = [...found].map((uid) => encryptedBlobBytes(letterSize(uid)));
    expect(byAccount.a ?? 0).toBe(sizes.reduce((total, size) => total + size, 0));
    await archive.close();
    // A file left over from an interrupted write would make this count too high.
    expect(await test.messageFiles()).toHaveLength(found.size);
  }
  expect(stored.size).toBeGreaterThanOrEqual(ROUNDS);
});
