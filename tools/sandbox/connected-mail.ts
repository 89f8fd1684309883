import type { PasswordAccount } from '../../shared/accounts/account.ts';
import type { Dovecot, MailUser } from '../../tests/mail-servers/dovecot.ts';
import type { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { friendsMail, houseMail } from '../../tests/sample-mail/house-mail.ts';
import { sampleAccounts, sampleFolders } from '../../tests/sample-mail/mailboxes.ts';
import { annaForFriends, house } from '../../tests/sample-mail/people.ts';
import { connectMailbox } from '../../tests/sync-service/connections.ts';
import { archiveMailboxId } from '../../tests/sync-service/mail-settings.ts';
import type { SyncService } from '../../tests/sync-service/sync-service.ts';
import type { User } from '../../tests/sync-service/users.ts';
import { testAccount } from '../../tests/test-account.ts';
import { MAIL_DOMAIN, namedServers } from './mail-names.ts';

/** Mailboxes that no computer knows the passwords of. */
export const connectedUsers: MailUser[] = [house, annaForFriends].map(({ address }) => {
  return { email: address, password: `parol-${address}` };
});

export async function fillConnectedMail(imap: Dovecot): Promise<void> {
  for (const [owner, mail] of [[house, houseMail] as const, [annaForFriends, friendsMail] as const]) {
    for (const [folder, stored] of await sampleFolders(owner, new Date(), mail)) {
      await imap.addMessages(owner.address, folder, stored);
    }
  }
}

type Servers = { imap: Dovecot; smtp: Awaited<ReturnType<typeof startSmtp>> };

/**
 * The sync service reaches all mailboxes of the sandbox, under the names that their domain has for its servers. The
 * one of the house is connected, the one at Yandex can be.
 */
export function connectMail({ mail }: SyncService, user: User, { imap, smtp }: Servers): void {
  const profile = namedServers(imap, smtp);
  mail.domains = { [MAIL_DOMAIN]: profile };
  mail.providers = ['yandex', 'gmail'];
  for (const { email, password } of [...sampleAccounts, ...connectedUsers]) {
    const account: PasswordAccount = testAccount({ email, password }, imap, smtp);
    const provider = email === annaForFriends.address ? 'yandex' : 'custom';
    mail.mailboxes.set(email, { ...account, provider });
  }
  const { address: email, name: displayName } = house;
  const archive = { archiveMailboxId: archiveMailboxId(email, profile.imap) };
  connectMailbox(user, { provider: 'custom', email, displayName, ...archive }, mail.mailboxes.get(email));
}
