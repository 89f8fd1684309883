import { execFile } from 'node:child_process';
import { join } from 'node:path';

/** No script of the program prints more. */
const MAX_OUTPUT_BYTES = 4_096;

/**
 * If the program was started from a newer PowerShell, the module path points to modules that this version can't load.
 * Only the modules of Windows itself are used.
 */
const PREAMBLE = String.raw`$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$env:PSModulePath = $PSHOME + '\Modules'
`;

type Command = {
  /** Must not contain double quotes, which have a special meaning on the command line. */
  script: string;
  /** The Windows directory. PowerShell is started from no other place. */
  systemRoot: string;
  environment?: NodeJS.ProcessEnv;
  input?: string;
  timeoutMs: number;
};

/** Runs a script in the PowerShell of Windows and returns its output. Rejects if the script fails or takes too long. */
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
    // The process may not have started or may have ended. Its result reports that.
    shell.stdin?.on('error', () => {});
    // PowerShell runs the script only after the input has ended, so it is ended even when empty.
    shell.stdin?.end(input);
  });
}
