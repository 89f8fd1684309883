import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import tls from 'node:tls';
import { fileURLToPath } from 'node:url';
import { utilityProcess } from 'electron';
import { replaceFile } from '../../kit/files/replace-file.ts';

/**
 * Trusts the certificates in the system's own store. Virus scanners and companies that inspect secure connections
 * have theirs only there, so without it no mailbox could be reached. Reading the store may take minutes; until then
 * the certificates of the last start are used. Returns a function that stops the reading.
 */
export async function trustSystemCertificates(directory: string): Promise<() => void> {
  const keptFile = join(directory, 'system-certificates.pem');
  const kept = await readFile(keptFile, 'utf8').catch(() => '');
  if (kept) trust(kept);
  const asked = utilityProcess.fork(fileURLToPath(new URL('./certificates-process.ts', import.meta.url)));
  asked.once('message', (certificates: string) => {
    asked.kill();
    if (certificates === kept) return;
    trust(certificates);
    replaceFile(keptFile, Buffer.from(certificates)).catch(console.error);
  });
  return () => void asked.kill();
}

/** If this fails, most computers work without these certificates. */
function trust(certificates: string): void {
  try {
    tls.setDefaultCACertificates([certificates]);
  } catch (error) {
    console.error('The certificates of the system are of no use:', error);
  }
}
