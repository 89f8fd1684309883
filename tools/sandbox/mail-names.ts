/** The domain of the sandbox's mailboxes and of their servers. */
export const MAIL_DOMAIN = 'example.test';

/** Returns the mail servers by their domain names, because the sync service refuses local addresses. */
export function namedServers(imap: { port: number }, smtp: { port: number; secure: boolean }) {
  return {
    imap: { host: `imap.${MAIL_DOMAIN}`, port: imap.port, secure: true },
    smtp: { host: `smtp.${MAIL_DOMAIN}`, port: smtp.port, secure: smtp.secure },
  };
}
