import { personalImapServers } from '../../main/accounts/mail-servers.ts';
import type { PersonalImapServers } from '../../shared/accounts/account.ts';
import {
  isObject,
  isRevision,
  isSha256,
  isText,
  isTrue,
  MalformedRequest,
  oneOf,
  Refusal,
  readForm,
  textUpTo,
} from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { connectionOf, connectMailbox, type MailConnection, mayReplace } from './connections.ts';
import { archiveMailboxId, type MailSettings, profileFingerprint, verifyLogin } from './mail-settings.ts';

const PRIVATE_HOST = /\.(?:localhost|local|internal|lan|home\.arpa|onion)$/;
const MAX_PASSWORD_BYTES = 4096;

const isSecret = (value: unknown): value is string =>
  isText(value) && value !== '' && Buffer.byteLength(value) <= MAX_PASSWORD_BYTES && !/\p{Cc}/u.test(value);
const isLogin = (value: unknown): value is string => isSecret(value) && Buffer.byteLength(value) <= 320;

/** Checks that the mailbox may replace the person's present one with the same address. */
function requireReplaceable(
  before: MailConnection | undefined,
  methodEpoch = 0,
  imapServers?: PersonalImapServers,
): void {
  if ((before?.methodEpoch ?? 0) !== methodEpoch) throw new Refusal(409, 'mail_method_epoch_changed');
  if (!before) return;
  if (!mayReplace(before, 'custom')) throw new Refusal(409, 'mail_address_already_connected');
  const isManaged = before.provider === 'custom' && before.status !== 'disconnected' && !before.imapServers;
  if (isManaged && imapServers) throw new Refusal(409, 'mail_imap_managed_connection');
}

/** Mailboxes whose password a client hands over, so that all of the person's devices can use them. */
export function managedImapChapter(settings: MailSettings): Chapter {
  function publicServers(input: unknown): PersonalImapServers {
    const servers = readForm(input, { imapHost: isText, smtpHost: isText, smtpPort: oneOf(465, 587) });
    try {
      const checked = personalImapServers(servers);
      if (![checked.imapHost, checked.smtpHost].some((host) => PRIVATE_HOST.test(host))) return checked;
    } catch {}
    throw new Refusal(400, 'mail_imap_servers_invalid');
  }

  return {
    signedIn: {
      async 'POST /v1/mail-connections/imap'({ user, body }) {
        const form = readForm(
          body,
          { email: textUpTo(320), password: isSecret },
          {
            displayName: textUpTo(120),
            servers: isObject,
            login: isObject,
            batchEnrollment: isTrue,
            expectedManagedProfile: isSha256,
            methodEpoch: isRevision,
          },
        );
        const login = readForm(form.login ?? {}, {}, { imapUsername: isLogin, smtpUsername: isLogin });
        const address = form.email.toLowerCase();
        const domain = address.split('@').at(-1) ?? '';
        const imapServers = form.servers && publicServers(form.servers);
        const profile = settings.domains[domain];
        if (form.login && !imapServers) throw new MalformedRequest('the domain knows its user names');
        if (form.batchEnrollment && !settings.batchImapEnrollment) throw new MalformedRequest('no batches');
        if (settings.enrollmentPaused) throw new Refusal(409, 'mail_enrollment_paused');
        if (imapServers ? !settings.personalImap : !profile) {
          throw new Refusal(409, 'mail_imap_domain_unavailable');
        }
        const fingerprint = profile && profileFingerprint(domain, profile);
        if (form.expectedManagedProfile && form.expectedManagedProfile !== fingerprint) {
          throw new Refusal(409, 'mail_imap_profile_changed');
        }

        requireReplaceable(connectionOf(user, address), form.methodEpoch, imapServers);
        const username = login.imapUsername ?? address;
        const mailbox = settings.mailboxes.get(address);
        if (!mailbox) throw new Refusal(409, 'mail_account_verification_failed');
        const account = { ...mailbox, username, password: form.password };
        await verifyLogin(settings, account);
        const imap =
          profile && !imapServers ? profile.imap : { host: imapServers?.imapHost ?? '', port: 993 };
        const connection = {
          provider: 'custom',
          email: form.email,
          ...(form.displayName && { displayName: form.displayName }),
          ...(imapServers && { imapServers }),
          archiveMailboxId: archiveMailboxId(username, imap),
        } as const;
        return { connection: connectMailbox(user, connection, account) };
      },
    },
  };
}
