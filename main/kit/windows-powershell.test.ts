/*
 * Runs `runWindowsPowerShell` against a small shell script placed where PowerShell would be under
 * a temporary Windows directory. The tests share this directory, and each one steers the script
 * through its input.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runWindowsPowerShell } from './windows-powershell.ts';

let systemRoot: string;
beforeAll(async () => {
  systemRoot = await mkdtemp(join(tmpdir(), 'velmora-windows-'));
  const program = join(systemRoot, 'System32/WindowsPowerShell/v1.0/powershell.exe');
  await mkdir(dirname(program), { recursive: true });
  // Does what its input says, as a program of the system that runs these tests.
  await writeFile(program, '#!/bin/sh\neval "$(cat)"\n', { mode: 0o700 });
});
afterAll(() => rm(systemRoot, { recursive: true }));

const run = (input: string) =>
  runWindowsPowerShell({
    ...{ script: 'exit 3', systemRoot, input, timeoutMs: 2_000 },
    environment: { ...process.env, GIVEN: "O'Нил" },
  });

test('a script is given its input and its environment, and answers what it writes', async () => {
  // `$1` is the first argument passed to the program. The apostrophe and the Cyrillic letters must
  // arrive unchanged.
  expect(await run(`printf '%s|' "$1" "$GIVEN"`)).toBe("-NoLogo|O'Нил|");
});

test.each([
  ['fails', 'echo half; exit 3'],
  ['writes too much', 'head -c 5000 /dev/zero'],
  ['complains too much', 'head -c 5000 /dev/zero >&2'],
  ['takes too long', 'echo half; exec sleep 60'],
])('a script that %s has no answer', async (_, input) => {
  // Two of the cases print `half` first: output from before a failure must not count as a result.
  await expect(run(input)).rejects.toThrow();
});

test('a system without PowerShell gives no answer, whatever it should have been told', async () => {
  const elsewhere = { script: '', systemRoot: join(systemRoot, 'no'), timeoutMs: 2_000 };
  await expect(runWindowsPowerShell({ ...elsewhere, input: 'a'.repeat(4_096) })).rejects.toThrow('ENOENT');
});
