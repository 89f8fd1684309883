import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { runWindowsPowerShell } from '../kit/system/windows-powershell.ts';

const DEADLINE_MS = 30_000;

/** This hash provider also works where Windows allows only certified cryptography. */
const READ_SIGNATURE = `$signature = Get-AuthenticodeSignature -LiteralPath $env:VELMORA_UPDATE_FILE
$signer = $signature.SignerCertificate
if ($signature.Status -ne 'Valid' -or $signature.SignatureType -ne 'Authenticode' -or $null -eq $signer) { exit 3 }
$sha256 = [Security.Cryptography.SHA256CryptoServiceProvider]::new()
$certificate = [BitConverter]::ToString($sha256.ComputeHash($signer.GetRawCertData())).Replace('-', '')
$file = [Diagnostics.FileVersionInfo]::GetVersionInfo($env:VELMORA_UPDATE_FILE)
$proof = @{ certificate = $certificate; version = $file.ProductVersion; productName = $file.ProductName }
[Console]::Out.Write((ConvertTo-Json -InputObject $proof -Compress))`;

/** The signer of a program and its version information. */
export type AuthenticodeProof = {
  /** SHA-256 of the signer's certificate, as hexadecimal digits. */
  certificate: string;
  version: string;
  productName: string;
};

/** Rejects unless Windows trusts the file's signature. */
export async function verifyAuthenticode(
  file: string,
  systemRoot = process.env.SystemRoot || 'C:\\Windows',
): Promise<AuthenticodeProof> {
  try {
    const output = await runWindowsPowerShell({
      script: READ_SIGNATURE,
      systemRoot,
      // The path is passed as a variable, because an apostrophe in it would end a string in the script.
      environment: { ...process.env, VELMORA_UPDATE_FILE: file },
      timeoutMs: DEADLINE_MS,
    });
    const proof: unknown = JSON.parse(output);
    if (!isRecord(proof)) throw new Error('PowerShell answered no proof');
    const { certificate, version, productName } = proof;
    return { certificate: String(certificate), version: String(version), productName: String(productName) };
  } catch (cause) {
    throw new UserError('Windows не подтвердила подпись установщика.', { cause });
  }
}
