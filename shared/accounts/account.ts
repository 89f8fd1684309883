import type { Badge } from './badge.ts';
import type { BrowserSignInProvider, MailProviderKey, ServerConfig } from './presets.ts';

/** The user's own servers of a managed IMAP mailbox; IMAP is always port 993 with TLS. */
export type PersonalImapServers = { imapHost: string; smtpHost: string; smtpPort: 465 | 587 };

export type CloudConnectionStatus = 'connected' | 'reconnect_required' | 'disconnected';
export type MethodSwitch = { provider: BrowserSignInProvider; target: 'oauth' | 'app-password' };

/** The link of a mailbox that is connected for all devices through the sync service. */
export type CloudConnection = {
  id: string;
  ownerId: string;
  status: CloudConnectionStatus;
  revision: number;
  methodEpoch?: number;
  methodSwitch?: MethodSwitch;
  archiveMailboxId?: string;
  imapServers?: PersonalImapServers;
};

export type MicrosoftConfiguration = { clientId: string; tenant: string; mailbox: 'personal' | 'work' };
export type MailOAuthConfiguration = { clientId: string } & Partial<Omit<MicrosoftConfiguration, 'clientId'>>;

/** A browser sign-in: the client it was made with and, when held on this computer, its grant. */
export type MailOAuth = MailOAuthConfiguration & {
  refreshToken?: string;
  accessToken?: string;
  /** Unix time in milliseconds. */
  accessTokenExpiresAt?: number;
};

type AccountIdentity = Badge & { id: string; provider: MailProviderKey; email: string; displayName: string };
type AccountLogin = { username: string; imap: ServerConfig; smtp: ServerConfig };

export type PasswordAccount = AccountIdentity &
  AccountLogin & { password: string; oauth?: undefined; cloudConnection?: undefined };
/** Signed in through the browser, on this computer or (with `cloudConnection`, without tokens) by the sync service. */
export type OAuthAccount = AccountIdentity &
  AccountLogin & { oauth: MailOAuth; password?: undefined; cloudConnection?: CloudConnection };
/** The sync service holds the password and performs every operation. */
export type ManagedImapAccount = AccountIdentity & {
  cloudConnection: CloudConnection;
  username?: undefined;
  password?: undefined;
  imap?: undefined;
  smtp?: undefined;
  oauth?: undefined;
};

/** A mailbox as it is stored. Only the main process ever sees it. */
export type MailAccount = PasswordAccount | OAuthAccount | ManagedImapAccount;

type ServedMailbox = { provider: MailProviderKey; cloudConnection?: object | undefined };

/** A Gmail mailbox that the sync service signs in to is read over the Gmail interface instead of IMAP. */
export function isManagedGmail({ provider, cloudConnection }: ServedMailbox): boolean {
  return provider === 'gmail' && cloudConnection !== undefined;
}

/** A mailbox on any server, whose password only the sync service has. */
export function isManagedImap({ provider, cloudConnection }: ServedMailbox): boolean {
  return provider === 'custom' && cloudConnection !== undefined;
}

/** The sync service performs every operation of these mailboxes itself. */
export function isServedByGateway({ provider, cloudConnection }: ServedMailbox): boolean {
  return cloudConnection !== undefined && (provider === 'yandex' || provider === 'custom');
}

/** The connection of a mailbox, unless that was disconnected. Then the mailbox may get another one. */
export const liveConnection = (account: MailAccount | undefined): CloudConnection | undefined =>
  account?.cloudConnection?.status === 'disconnected' ? undefined : account?.cloudConnection;

export type PublicCloudConnection = {
  id: string;
  status: CloudConnectionStatus;
  revision?: number;
  methodEpoch?: number;
  methodSwitch?: MethodSwitch;
  imapServers?: PersonalImapServers;
  mailbox?: 'personal' | 'work';
};

/** A mailbox as the page sees it: no password, user name or token. */
export type PublicMailAccount = AccountIdentity & {
  imap?: ServerConfig;
  smtp?: ServerConfig;
  authType?: `${BrowserSignInProvider}-oauth`;
  authRequired?: boolean;
  oauth?: MicrosoftConfiguration & { needsAuthorization: boolean };
  cloudConnection?: PublicCloudConnection;
  /** The mailbox was connected for all devices and is now disconnected. The user can remove it or add it again. */
  isReleased?: true;
  /** The account's drafts are kept on the sync service. */
  sharedDrafts?: true;
  /** The sync service also sends the account's scheduled messages. */
  sharedScheduling?: true;
};
