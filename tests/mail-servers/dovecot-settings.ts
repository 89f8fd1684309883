/*
 * Produces the Dovecot configuration for a test server whose sign-ins are decided by a web
 * address. `dovecotSettings` asks the installed program for its version, takes the parts that
 * differ from `olderSettings` or `newerSettings`, and fits them into the text that both versions
 * share. The caller gets this text back, but for the older version a second file is written along
 * the way. The certificate and key are expected as `certificate.pem` and `key.pem` in the same
 * folder.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';

/** The extensions that the server announces after sign-in. Clients treat one that is left out as missing. */
const CAPABILITIES = [
  ...['IMAP4rev1', 'SASL-IR', 'LOGIN-REFERRALS', 'ID', 'ENABLE', 'IDLE', 'SORT', 'SORT=DISPLAY'],
  ...['THREAD=REFERENCES', 'THREAD=REFS', 'THREAD=ORDEREDSUBJECT', 'MULTIAPPEND', 'URL-PARTIAL', 'CATENATE'],
  ...['UNSELECT', 'CHILDREN', 'NAMESPACE', 'UIDPLUS', 'LIST-EXTENDED', 'I18NLEVEL=1', 'CONDSTORE', 'QRESYNC'],
  ...['ESEARCH', 'ESORT', 'SEARCHRES', 'WITHIN', 'CONTEXT=SEARCH', 'LIST-STATUS', 'BINARY', 'MOVE'],
  ...['SNIPPET=FUZZY', 'PREVIEW=FUZZY', 'PREVIEW', 'STATUS=SIZE', 'SAVEDATE', 'LITERAL+', 'NOTIFY'],
  'SPECIAL-USE',
] as const;
export type Capability = (typeof CAPABILITIES)[number];

type SpecialUse = '\\Sent' | '\\Drafts' | '\\Trash' | '\\Junk' | '\\Archive';
/**
 * Maps a purpose to the folder's name; purposes left out get no folder.
 */
export type SpecialFolders = Partial<Record<SpecialUse, string>>;

const isRoot = process.getuid?.() === 0;
/** Dovecot refuses to serve mail as root, so root's mailboxes belong to "nobody". */
export const mailOwner = {
  uid: isRoot ? 65534 : (process.getuid?.() ?? 0),
  gid: isRoot ? 65534 : (process.getgid?.() ?? 0),
};

type Options = {
  /**
   * Must exist before the call, because `olderSettings` writes into it.
   */
  folder: string;
  port: number;
  specialFolders: SpecialFolders;
  separator: string;
  /**
   * Hides extensions from the announcement; leaving out SPECIAL-USE also removes the marks from
   * the folders.
   */
  without: readonly Capability[];
  /**
   * The limit for one user from one IP address. All tests connect from the same address, so it has
   * to cover their simultaneous connections.
   */
  connections: number;
  /** Dovecot asks this address whether a password or access token is valid, so both can change at any time. */
  signInAddress: string;
};

/**
 * Returns the settings for the installed version. Versions 2.3, as in Debian 12, and 2.4, as in Debian 13, use
 * different names.
 */
export function dovecotSettings(options: Options): string {
  const { folder, port, without } = options;
  // `first` has to open the file, `own` holds certificate, storage and sign-in, and
  // `anyNumberOfClients` lets a login process serve clients without a limit.
  const { first, own, anyNumberOfClients } = isOlder() ? olderSettings(options) : newerSettings(options);
  const me = userInfo().username;
  // `{ '\\Trash': 'Bin' }` gives a mailbox "Bin" that is created and subscribed automatically,
  // with `special_use = \Trash`.
  const specialFolders = Object.entries(options.specialFolders).map(([use, name]) => {
    const flag = without.includes('SPECIAL-USE') ? '' : `special_use = ${use}`;
    return `mailbox "${name}" {\n auto = subscribe\n ${flag}\n }`;
  });
  // `first` stands at the top because Dovecot 2.4 requires its configuration version before any
  // other setting. The group is looked up with `id`, since `userInfo` gives only its number.
  return `
${first}
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
default_internal_group = ${isRoot ? 'dovecot' : execFileSync('id', ['-gn'], { encoding: 'utf8' }).trim()}
default_internal_user = ${isRoot ? 'dovecot' : me}
default_login_user = ${isRoot ? 'dovenull' : me}
mail_uid = ${mailOwner.uid}
mail_gid = ${mailOwner.gid}
first_valid_uid = 1

protocols = imap
listen = 127.0.0.1
ssl = required

mail_fsync = never
mail_max_userip_connections = ${options.connections}
imap_capability = ${CAPABILITIES.filter((name) => !without.includes(name)).join(' ')}
namespace inbox {
  inbox = yes
  separator = ${options.separator}
  ${specialFolders.join('\n  ')}
}

auth_mechanisms = plain login xoauth2 oauthbearer
# Wrong passwords are part of many tests and must not slow down the ones after them.
auth_failure_delay = 0
${own}

service imap-login {
  ${isRoot ? '' : 'chroot ='}
  ${anyNumberOfClients}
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

function isOlder(): boolean {
  // An ordinary user's PATH often lacks `/usr/sbin`, where the program may be installed.
  const env = { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` };
  // A version such as 2.3.19 counts as older, and every version that doesn't start with 2.3 as
  // newer. If the program can't be run, this throws.
  return execFileSync('dovecot', ['--version'], { env, encoding: 'utf8' }).startsWith('2.3');
}

function olderSettings({ folder, signInAddress }: Options) {
  const signIn = join(folder, 'sign-in.conf');
  // The `oauth2` driver of 2.3 reads its settings from a file of its own, which `args` names
  // below. A sign-in counts only if the reply has `active` set to `true`, and `username` names the
  // user.
  writeFileSync(
    signIn,
    `
grant_url = ${signInAddress}
use_grant_password = yes
client_id = dovecot
username_attribute = username
active_attribute = active
active_value = true
`,
  );
  const own = `
ssl_cert = <${folder}/certificate.pem
ssl_key = <${folder}/key.pem
mail_location = maildir:~/mail:LAYOUT=fs:UTF-8
passdb {
  driver = oauth2
  args = ${signIn}
}
userdb {
  driver = static
  args = home=${folder}/home/%u
}`;
  return { first: '', own, anyNumberOfClients: 'service_count = 0' };
}

function newerSettings({ folder, signInAddress }: Options) {
  // The same address serves as `grant_url` for passwords and as `introspection_url` for access
  // tokens. `%{user}` has no dollar sign, so it reaches Dovecot as written, while `${folder}` is
  // filled in here.
  const own = `
ssl_server_cert_file = ${folder}/certificate.pem
ssl_server_key_file = ${folder}/key.pem
mail_driver = maildir
mail_path = ~/mail
mailbox_list_layout = fs
mailbox_list_utf8 = yes
oauth2 {
  grant_url = ${signInAddress}
  introspection_url = ${signInAddress}
  introspection_mode = post
  client_id = dovecot
  client_secret = dovecot
  username_attribute = username
  active_attribute = active
  active_value = true
}
passdb oauth2 {
}
userdb static {
  fields {
    home = ${folder}/home/%{user}
  }
}`;
  const first = 'dovecot_config_version = 2.4.0\ndovecot_storage_version = 2.4.0';
  return { first, own, anyNumberOfClients: 'restart_request_count = unlimited' };
}
