import { X509Certificate } from 'node:crypto';
import tls from 'node:tls';

/**
 * macOS checks each certificate, and Apple's mail program stores one for everybody who writes to the user. Reading them has
 * taken up to 100 seconds, during which a thread, and so the program, could not be ended. Therefore a process does it.
 */
const known = new Set([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
process.parentPort.postMessage([...known].filter(isOfUse).join('\n'));

/**
 * Keeps only authorities and self-signed servers; the other certificates belong to people. Expired authorities are
 * dropped, because they would hide a valid one with the same name that a server sends.
 */
function isOfUse(text: string): boolean {
  try {
    const { ca, subject, issuer, validFromDate, validToDate } = new X509Certificate(text);
    const isValidNow = validFromDate.getTime() <= Date.now() && Date.now() <= validToDate.getTime();
    return isValidNow && (ca || subject === issuer);
  } catch {
    return false;
  }
}
