import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installPowerShellStandIn } from '../../../tests/desktop/windows-powershell.ts';
import { runWindowsPowerShell } from './windows-powershell.ts';

/** This stand-in runs its input as a shell script. */
async function run(input: string) {
  await using windows = await installPowerShellStandIn('eval "$(cat)"');
  return await runWindowsPowerShell({
    script: 'exit 3',
    systemRoot: windows.systemRoot,
    input,
    timeoutMs: 2_000,
    environment: { ...process.env, GIVEN: "O'Нил" },
  });
}

test('a script gets its input and environment, and its output is returned', async () => {
  expect(await run(`printf '%s|' "$1" "$GIVEN"`)).toBe("-NoLogo|O'Нил|");
});

// 5,000 bytes exceed the limit of 4,096, which applies to stdout and stderr separately. `exec`
// replaces the shell, so the kill at the timeout ends `sleep` itself.
test.each([
  ['fails', 'echo half; exit 3'],
  ['writes too much', 'head -c 5000 /dev/zero'],
  ['complains too much', 'head -c 5000 /dev/zero >&2'],
  ['takes too long', 'echo half; exec sleep 60'],
])('a script that %s is reported as failed', async (_, input) => {
  await expect(run(input)).rejects.toThrow();
});

test('a system without PowerShell reports a failure', async () => {
  const elsewhere = { script: '', systemRoot: join(import.meta.dirname, 'no'), timeoutMs: 2_000 };
  // Writing input to a process that didn't start may fail too, but the caller must get the error
  // of the start.
  await expect(runWindowsPowerShell({ ...elsewhere, input: 'a'.repeat(4_096) })).rejects.toThrow('ENOENT');
});
