import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { runWindowsPowerShell } from '../kit/windows-powershell.ts';

const DEADLINE_MS = 30_000;

/** The provider of the digest is the one that also works where Windows allows only certified cryptography. */
const READ_SIGNATURE = `$signature = Get-AuthenticodeSignature -LiteralPath $env:VELMORA_UPDATE_FILE
$signer = $signature.SignerCertificate
if ($signature.Status -ne 'Valid' -or $signature.SignatureType -ne 'Authenticode' -or $null -eq $signer) { exit 3 }
$sha256 = [Security.Cryptography.SHA256CryptoServiceProvider]::new()
$certificate = [BitConverter]::ToString($sha256.ComputeHash($signer.GetRawCertData())).Replace('-', '')
$file = [Diagnostics.FileVersionInfo]::GetVersionInfo($env:VELMORA_UPDATE_FILE)
$proof = @{ certificate = $certificate; version = $file.ProductVersion; productName = $file.ProductName }
[Console]::Out.Write((ConvertTo-Json -InputObject $proof -Compress))`;

/** Who signed a program, and what it says it is. */
export type AuthenticodeProof = {
  /** SHA-256 of the signer's certificate, in hexadecimal digits. */
  certificate: string;
  version: string;
  productName: string;
};

/** Fails unless Windows itself trusts the file's signature. */
export async function verifyAuthenticode(
  file: string,
  systemRoot = process.env.SystemRoot || 'C:\\Windows',
): Promise<AuthenticodeProof> {
  try {
    const output = await runWindowsPowerShell({
      script: READ_SIGNATURE,
      systemRoot,
      // Inside the script, an apostrophe in the path would end its text.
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
