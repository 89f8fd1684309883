import { X509Certificate } from 'node:crypto';
import tls from 'node:tls';
import { parentPort } from 'node:worker_threads';

/**
 * Apple's mail program collects the certificates of everybody who writes to its user, and macOS is asked about each of
 * them: that has taken up to 48 seconds.
 */
const known = [...tls.getCACertificates('default'), ...tls.getCACertificates('system')];
parentPort?.postMessage(known.filter(isValidNow));

/** Of two authorities with one name, an expired one that is trusted hides the valid one that a server sends along. */
function isValidNow(text: string): boolean {
  try {
    const { validFromDate, validToDate } = new X509Certificate(text);
    return validFromDate.getTime() <= Date.now() && Date.now() <= validToDate.getTime();
  } catch {
    return false;
  }
}
