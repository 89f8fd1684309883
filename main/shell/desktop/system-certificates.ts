import tls from 'node:tls';

/**
 * Virus scanners and companies read along in every secure connection, with certificates that only the system's own store
 * knows. Without these no mailbox could be reached there.
 */
export function trustSystemCertificates(): void {
  try {
    tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
  } catch (error) {
    // Most computers need none of them.
    console.error('The certificates of the system could not be read:', error);
  }
}
