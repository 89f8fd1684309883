/** The mailboxes of the sandbox have addresses there, and their servers have names there. */
export const MAIL_DOMAIN = 'example.test';

/** The mail servers as their domain names them: the sync service takes no address that only means something here. */
export function namedServers(imap: { port: number }, smtp: { port: number; secure: boolean }) {
  return {
    imap: { host: `imap.${MAIL_DOMAIN}`, port: imap.port, secure: true },
    smtp: { host: `smtp.${MAIL_DOMAIN}`, port: smtp.port, secure: smtp.secure },
  };
}
