import { X509Certificate } from 'node:crypto';
import tls from 'node:tls';

/**
 * Apple's mail program collects the certificates of everybody who writes to its user, and macOS is asked about each of
 * them: that has taken up to 100 seconds, in which a thread could not be ended, nor the program with it.
 */
const known = new Set([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
process.parentPort.postMessage([...known].filter(isOfUse).join('\n'));

/**
 * Only an authority, or a server that vouches for itself: the others name the people who write. Of two authorities with
 * one name, an expired one that is trusted hides the valid one that a server sends along.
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
