import { execFile } from 'node:child_process';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { promisify } from 'node:util';

const NAMES = ['localhost', '*.example.test', '*.office365.com', '*.outlook.com'];

/** A self-signed certificate for all names of the test servers, and its key, in PEM format. */
export type Certificate = { cert: string; key: string };

export async function createCertificate(): Promise<Certificate> {
  const names = NAMES.map((name) => `DNS:${name}`).join();
  const { stdout } = await promisify(execFile)('openssl', [
    ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '30'],
    ...['-subj', '/CN=localhost', '-addext', `subjectAltName=${names},IP:127.0.0.1`],
    ...['-keyout', '-', '-out', '-'],
  ]);
  const certificateStart = stdout.indexOf('-----BEGIN CERTIFICATE');
  return { key: stdout.slice(0, certificateStart), cert: stdout.slice(certificateStart) };
}

let trusted: Promise<Certificate> | undefined;

/** Returns the certificate that all test servers of this process use and that this process trusts. */
export function trustedCertificate(): Promise<Certificate> {
  trusted ??= createCertificate().then((certificate) => {
    // Node reads NODE_EXTRA_CA_CERTS only at its start, so this process is told here; other processes use the variable.
    setDefaultCACertificates([...getCACertificates('default'), certificate.cert]);
    return certificate;
  });
  return trusted;
}
