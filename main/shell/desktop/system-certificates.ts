import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import tls from 'node:tls';
import { fileURLToPath } from 'node:url';
import { utilityProcess } from 'electron';
import { replaceFile } from '../../kit/replace-file.ts';

/**
 * Virus scanners and companies read along in every secure connection, with certificates that only the system's own store
 * knows. Without these no mailbox could be reached there. The system may take minutes to name them: until then, those
 * that it named at the last start are trusted. Gives back what ends the asking.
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

/** Most computers need none of those that this may fail with. */
function trust(certificates: string): void {
  try {
    tls.setDefaultCACertificates([certificates]);
  } catch (error) {
    console.error('The certificates of the system are of no use:', error);
  }
}
