import type { PersonalImapServers, PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailServers } from '../../shared/accounts/presets.ts';

export const DEFAULT_SERVERS: MailServers = {
  imap: { host: '', port: 993, secure: true },
  smtp: { host: '', port: 465, secure: true },
};

export function trimServerHosts({ imap, smtp }: MailServers): MailServers {
  return {
    imap: { ...imap, host: imap.host.trim() },
    smtp: { ...smtp, host: smtp.host.trim() },
  };
}

/** The servers of a stored mailbox in the form that the sync service uses. */
export function accountManagedServers({
  cloudConnection,
  imap,
  smtp,
}: PublicMailAccount): PersonalImapServers {
  return (
    cloudConnection?.imapServers ?? {
      imapHost: imap?.host ?? '',
      smtpHost: smtp?.host ?? '',
      smtpPort: smtp?.port === 587 ? 587 : 465,
    }
  );
}

/** User names for the sync service, if they differ from the address. */
export type LoginOptions = { imapUsername?: string; smtpUsername?: string };

/** The user names that are not empty, or undefined. */
export function cleanLoginOptions({ imapUsername = '', smtpUsername = '' }: LoginOptions) {
  const login: LoginOptions = {
    ...(imapUsername.trim() && { imapUsername: imapUsername.trim() }),
    ...(smtpUsername.trim() && { smtpUsername: smtpUsername.trim() }),
  };
  return login.imapUsername || login.smtpUsername ? login : undefined;
}
