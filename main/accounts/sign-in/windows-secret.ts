import { isAbsolute } from 'node:path';
import { runWindowsPowerShell } from '../../kit/system/windows-powershell.ts';

const DEADLINE_MS = 5_000;

/**
 * Depending on how PowerShell was started, the text arrives in `$input` or has to be read from the console. The other
 * one is empty.
 */
const UNPROTECT = `Add-Type -AssemblyName System.Security
$text = (@($input) + [Console]::In.ReadToEnd()) -join ''
$sealed = [Convert]::FromBase64String($text)
$secret = [Security.Cryptography.ProtectedData]::Unprotect($sealed, $null, 'CurrentUser')
[Console]::Out.Write([Text.Encoding]::UTF8.GetString($secret))
[Array]::Clear($secret, 0, $secret.Length)`;

/** Decrypts a secret that Windows protects for this user. Input and result are texts. */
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
