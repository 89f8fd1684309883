/*
 * Produces the text of a Dovecot configuration for a server that belongs to one test folder and
 * offers IMAP over TLS on one port. Passwords come from the file `users` in that folder, which
 * must be there for sign-ins to work. The options choose the special folders, the separator and
 * the extensions to hide.
 */
import { userInfo } from 'node:os';
import type { Certificate } from './certificate.ts';

/** What a server announces after sign-in; taking a name out makes clients treat it as a server without it. */
const CAPABILITIES = [
  ...['IMAP4rev1', 'SASL-IR', 'LOGIN-REFERRALS', 'ID', 'ENABLE', 'IDLE', 'SORT', 'SORT=DISPLAY'],
  ...['THREAD=REFERENCES', 'THREAD=REFS', 'THREAD=ORDEREDSUBJECT', 'MULTIAPPEND', 'URL-PARTIAL', 'CATENATE'],
  ...['UNSELECT', 'CHILDREN', 'NAMESPACE', 'UIDPLUS', 'LIST-EXTENDED', 'I18NLEVEL=1', 'CONDSTORE', 'QRESYNC'],
  ...['ESEARCH', 'ESORT', 'SEARCHRES', 'WITHIN', 'CONTEXT=SEARCH', 'LIST-STATUS', 'BINARY', 'MOVE'],
  ...['SNIPPET=FUZZY', 'PREVIEW=FUZZY', 'PREVIEW', 'STATUS=SIZE', 'SAVEDATE', 'LITERAL+', 'NOTIFY'],
  'SPECIAL-USE',
] as const;
/**
 * Derived from the list, so a misspelt name in `without` fails the type check.
 */
export type Capability = (typeof CAPABILITIES)[number];

/**
 * The doubled backslash stands for a single one, as in the IMAP flag `\Sent`.
 */
export type SpecialUse = '\\Sent' | '\\Drafts' | '\\Trash' | '\\Junk' | '\\Archive';
export type SpecialFolders = Partial<Record<SpecialUse, string>>;

/**
 * `getuid` doesn't exist on Windows, where this is false.
 */
const isRoot = process.getuid?.() === 0;
/** Dovecot serves no mail as root, so then the mailboxes belong to "nobody". */
export const mailOwner = isRoot ? 65534 : (process.getuid?.() ?? 65534);

export function dovecotConfig(options: {
  folder: string;
  port: number;
  certificate: Certificate;
  specialFolders: SpecialFolders;
  separator: string;
  without: readonly Capability[];
}): string {
  const { folder, port, certificate, without } = options;
  const me = userInfo().username;
  // `{ '\\Sent': 'Gesendet' }` gives a mailbox "Gesendet" with `special_use = \Sent`. Without the
  // SPECIAL-USE extension the folder is still created, but nothing marks its purpose.
  const specialFolders = Object.entries(options.specialFolders).map(([use, name]) => {
    const flag = without.includes('SPECIAL-USE') ? '' : `special_use = ${use}`;
    return `mailbox "${name}" {\n auto = subscribe\n ${flag}\n }`;
  });
  // An ordinary user can't change the root directory, so `chroot` is emptied unless this runs as
  // root. Port 0 turns off the unencrypted listener. Mode 0 disables the socket through which
  // Dovecot would slow down repeated failed sign-ins.
  return `
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
default_internal_user = ${isRoot ? 'dovecot' : me}
default_login_user = ${isRoot ? 'dovenull' : me}
mail_uid = ${mailOwner}
mail_gid = ${mailOwner}
first_valid_uid = 1

protocols = imap
listen = 127.0.0.1
ssl = required
ssl_cert = <${certificate.certPath}
ssl_key = <${certificate.keyPath}

mail_location = maildir:~/mail:LAYOUT=fs:UTF-8
mail_fsync = never
mail_max_userip_connections = 200
imap_capability = ${CAPABILITIES.filter((name) => !without.includes(name)).join(' ')}
namespace inbox {
  inbox = yes
  separator = ${options.separator}
  ${specialFolders.join('\n  ')}
}

auth_mechanisms = plain login
# Wrong passwords are part of many tests and must not slow down the ones after them.
auth_failure_delay = 0
passdb {
  driver = passwd-file
  args = ${folder}/users
}
userdb {
  driver = static
  args = home=${folder}/home/%u
}

service imap-login {
  ${isRoot ? '' : 'chroot ='}
  service_count = 0
  inet_listener imap {
    port = 0
  }
  inet_listener imaps {
    port = ${port}
    ssl = yes
  }
}
service anvil {
  ${isRoot ? '' : 'chroot ='}
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
`;
}
