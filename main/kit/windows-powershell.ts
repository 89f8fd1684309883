import { execFile } from 'node:child_process';
import { join } from 'node:path';

/** More is no answer to anything the program asks. */
const MAX_OUTPUT_BYTES = 4_096;

/**
 * The module path may come from a newer PowerShell in which the program was started. Its modules don't load in this one,
 * so only those that are part of Windows are looked for.
 */
const PREAMBLE = String.raw`$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$env:PSModulePath = $PSHOME + '\Modules'
`;

type Command = {
  /** Without double quotes, which change their meaning on a command line. */
  script: string;
  /** The Windows directory. The program is never looked for anywhere else. */
  systemRoot: string;
  environment?: NodeJS.ProcessEnv;
  input?: string;
  timeoutMs: number;
};

/** What a script writes in the PowerShell that is part of Windows. Fails unless it ends well and in time. */
export function runWindowsPowerShell(command: Command): Promise<string> {
  const { script, systemRoot, environment, input = '', timeoutMs } = command;
  const program = join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const options = {
    timeout: timeoutMs,
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
    ...(environment && { env: environment }),
  };
  return new Promise((resolve, reject) => {
    const shell = execFile(
      program,
      ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', PREAMBLE + script],
      options,
      (error, output) => (error ? reject(error) : resolve(output)),
    );
    // The process may not have started or may have ended already. Its result says so.
    shell.stdin?.on('error', () => {});
    // Also without an input: it waits for the end of it before it runs the script.
    shell.stdin?.end(input);
  });
}
