import { microsoftServers } from '../../main/accounts/sign-in-servers.ts';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import { createAccessTokens } from '../../tests/mail-servers/access-tokens.ts';
import type { Dovecot, MailUser } from '../../tests/mail-servers/dovecot.ts';
import { type Smtp, startSmtp } from '../../tests/mail-servers/smtp.ts';
import { friendsMail, houseMail, travelMail } from '../../tests/sample-mail/house-mail.ts';
import { sampleAccounts, sampleFolders } from '../../tests/sample-mail/mailboxes.ts';
import { annaForFriends, annaOnTrips, house } from '../../tests/sample-mail/people.ts';
import type { ServersHere } from '../../tests/stand-ins/program-access.ts';
import { connectMailbox } from '../../tests/sync-service/connections.ts';
import { archiveMailboxId } from '../../tests/sync-service/mail-settings.ts';
import type { SyncService } from '../../tests/sync-service/sync-service.ts';
import type { User } from '../../tests/sync-service/users.ts';
import { testAccount } from '../../tests/test-account.ts';
import { MAIL_DOMAIN, namedServers } from './mail-names.ts';

/** The access tokens that the sync service hands out for the Outlook mailbox. */
export const outlookTokens = createAccessTokens();

/** Mailboxes whose passwords are not known to any computer. */
export const connectedUsers: MailUser[] = [house, annaForFriends, annaOnTrips].map((person) => {
  const { address: email } = person;
  return {
    email,
    password: `parol-${email}`,
    ...(person === annaOnTrips && { accessTokens: outlookTokens }),
  };
});
const providers: Record<string, PasswordAccount['provider']> = {
  [annaForFriends.address]: 'yandex',
  [annaOnTrips.address]: 'outlook',
};

export async function fillConnectedMail(imap: Dovecot): Promise<void> {
  const mailboxes = [
    [house, houseMail],
    [annaForFriends, friendsMail],
    [annaOnTrips, travelMail],
  ] as const;
  for (const [owner, mail] of mailboxes) {
    for (const [folder, stored] of await sampleFolders(owner, new Date(), mail)) {
      await imap.addMessages(owner.address, folder, stored);
    }
  }
}

/** Outlook's SMTP server, which keeps a copy of each sent message. */
export const startOutlookSmtp = (options: Omit<Parameters<typeof startSmtp>[0], 'secure' | 'ownCopies'>) =>
  startSmtp({ ...options, secure: false, ownCopies: { folder: 'Отправленные', afterMs: 4_000 } });

/** Maps Outlook's servers, whose names are built into the program, to the ports of their stand-ins. */
export function outlookServers(imap: Dovecot, smtp: Smtp): ServersHere {
  const servers = (['personal', 'work'] as const).map((mailbox) => microsoftServers({ mailbox }));
  return Object.fromEntries(
    servers.flatMap((known) => [
      [`${known.imap.host}:${known.imap.port}`, imap.port],
      [`${known.smtp.host}:${known.smtp.port}`, smtp.port],
    ]),
  );
}

type Servers = { imap: Dovecot; smtp: Smtp };

/**
 * Gives the sync service access to all mailboxes of the sandbox, under the domain names of their servers. The mailbox
 * of the house is connected; those at Yandex and Outlook can be.
 */
export function connectMail({ mail }: SyncService, user: User, { imap, smtp }: Servers): void {
  const profile = namedServers(imap, smtp);
  mail.domains = { [MAIL_DOMAIN]: profile };
  mail.changesInTime = 3;
  for (const { email, password } of [...sampleAccounts, ...connectedUsers]) {
    const account: PasswordAccount = testAccount({ email, password }, imap, smtp);
    mail.mailboxes.set(email, { ...account, provider: providers[email] ?? 'custom' });
  }
  const lendOther = mail.lendToken;
  mail.lendToken = (email) => (email === annaOnTrips.address ? outlookTokens.issue() : lendOther(email));
  const { address: email, name: displayName } = house;
  const archive = { archiveMailboxId: archiveMailboxId(email, profile.imap) };
  connectMailbox(user, { provider: 'custom', email, displayName, ...archive }, mail.mailboxes.get(email));
}
