import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** Creates a Windows directory whose PowerShell runs this shell script instead of its input. */
export async function installPowerShellStandIn(script: string) {
  const systemRoot = await mkdtemp(join(tmpdir(), 'velmora-windows-'));
  const program = join(systemRoot, 'System32/WindowsPowerShell/v1.0/powershell.exe');
  await mkdir(dirname(program), { recursive: true });
  await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  return { systemRoot, [Symbol.asyncDispose]: () => rm(systemRoot, { recursive: true }) };
}
