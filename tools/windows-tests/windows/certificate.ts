import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import type { Certificate } from '../../../tests/mail-servers/certificate.ts';
import { ask } from './ask.ts';

// Stands in for tests/mail-servers/certificate.ts, because there is no OpenSSL program under wine.

export const createCertificate = () => ask<Certificate>({ createCertificate: true });

let trusted: Promise<Certificate> | undefined;

export function trustedCertificate(): Promise<Certificate> {
  trusted ??= createCertificate().then((certificate) => {
    setDefaultCACertificates([...getCACertificates('default'), certificate.cert]);
    return certificate;
  });
  return trusted;
}
