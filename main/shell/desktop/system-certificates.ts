import { once } from 'node:events';
import tls from 'node:tls';
import { Worker } from 'node:worker_threads';

/**
 * Virus scanners and companies read along in every secure connection, with certificates that only the system's own store
 * knows. Without these no mailbox could be reached there. Settles when connections can be made.
 */
export async function trustSystemCertificates(): Promise<void> {
  const thread = new Worker(new URL('./certificates-thread.ts', import.meta.url));
  try {
    const ended = once(thread, 'exit').then(([code]) => {
      throw new Error(`The thread ended with ${code}`);
    });
    const [certificates] = await Promise.race([once(thread, 'message'), ended]);
    tls.setDefaultCACertificates(certificates);
  } catch (error) {
    // Most computers need none of them.
    console.error('The certificates of the system could not be read:', error);
  }
}
