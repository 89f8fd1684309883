import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { promisify } from 'node:util';

/** A self-signed certificate for `localhost`. Another process trusts it through NODE_EXTRA_CA_CERTS=certPath. */
export type Certificate = { certPath: string; keyPath: string; cert: string; key: string };

export async function createCertificate(): Promise<Certificate> {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-certificate-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const certPath = join(folder, 'certificate.pem');
  const keyPath = join(folder, 'key.pem');
  await promisify(execFile)('openssl', [
    ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '30'],
    ...['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost,IP:127.0.0.1'],
    ...['-keyout', keyPath, '-out', certPath],
  ]);
  return {
    certPath,
    keyPath,
    cert: await readFile(certPath, 'utf8'),
    key: await readFile(keyPath, 'utf8'),
  };
}

let trusted: Promise<Certificate> | undefined;

/** The certificate that all test servers of this process show, and that TLS clients in this process trust. */
export function trustedCertificate(): Promise<Certificate> {
  trusted ??= createCertificate().then((certificate) => {
    // Node reads NODE_EXTRA_CA_CERTS only when it starts, so a running test worker is told here.
    setDefaultCACertificates([...getCACertificates('default'), certificate.cert]);
    return certificate;
  });
  return trusted;
}
