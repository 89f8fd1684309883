import { execFile } from 'node:child_process';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { promisify } from 'node:util';

const NAMES = ['localhost', '*.example.test', '*.office365.com', '*.outlook.com'];

/** A self-signed certificate for all names under which the test servers are asked for, and its key, as PEM texts. */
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

/** The certificate that all test servers of this process show, and that TLS clients in this process trust. */
export function trustedCertificate(): Promise<Certificate> {
  trusted ??= createCertificate().then((certificate) => {
    // Node reads NODE_EXTRA_CA_CERTS only when it starts, so this process is told here; another one needs it.
    setDefaultCACertificates([...getCACertificates('default'), certificate.cert]);
    return certificate;
  });
  return trusted;
}
