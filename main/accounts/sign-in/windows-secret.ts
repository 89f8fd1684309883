import { isAbsolute } from 'node:path';
import { runWindowsPowerShell } from '../../kit/windows-powershell.ts';

const DEADLINE_MS = 5_000;

/**
 * PowerShell hands what it is given to the script as `$input`, and depending on how it was started leaves it to the
 * script to read. Only one of the two holds anything.
 */
const UNPROTECT = `Add-Type -AssemblyName System.Security
$text = (@($input) + [Console]::In.ReadToEnd()) -join ''
$sealed = [Convert]::FromBase64String($text)
$secret = [Security.Cryptography.ProtectedData]::Unprotect($sealed, $null, 'CurrentUser')
[Console]::Out.Write([Text.Encoding]::UTF8.GetString($secret))
[Array]::Clear($secret, 0, $secret.Length)`;

/** Opens what the data protection of Windows sealed for this user. Takes and gives text. */
export async function decryptYandexClientSecret(
  sealedBase64: string,
  systemRoot = process.env.SystemRoot,
): Promise<string | undefined> {
  if (!systemRoot || !isAbsolute(systemRoot)) return undefined;
  return runWindowsPowerShell({
    script: UNPROTECT,
    systemRoot,
    input: sealedBase64,
    timeoutMs: DEADLINE_MS,
  });
}
