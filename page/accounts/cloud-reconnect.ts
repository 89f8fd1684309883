import type { PersonalImapServers, PublicMailAccount } from '../../shared/accounts/account.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import type { CloudProvider } from './cloud-provider.ts';
import type { ConnectCall } from './connect-call.ts';
import { cleanLoginOptions, type LoginOptions } from './mail-servers.ts';
import { findProviderPreset } from './provider-presets.ts';

export type ReconnectFields = {
  password: string;
  servers: PersonalImapServers;
  login: LoginOptions;
  /** Use other servers than those that the sync service knows for the domain. */
  ownServers: boolean;
};

export type ConnectionForm = {
  canConnect: boolean;
  /** Only for Outlook mailboxes. */
  mailbox: 'personal' | 'work';
  choosesServers: boolean;
  /** Whether the servers are sent and can be edited. */
  sendsServers: boolean;
  /** Set for providers with known servers, which need no fields. */
  hasPreset: boolean;
  needsPassword: boolean;
};

type Circumstances = {
  account: PublicMailAccount;
  provider: CloudProvider;
  isOffered: boolean;
  approvedImap: boolean;
  capabilities: CloudMailCapabilities;
  fields: ReconnectFields;
};

export function connectionForm(circumstances: Circumstances): ConnectionForm {
  const { account, provider, isOffered, approvedImap, capabilities, fields } = circumstances;
  const { personalImap = false, outlookWorkEnabled = false } = capabilities;
  const { cloudConnection, oauth } = account;
  const isManaged = provider === 'custom';
  const mailbox = (provider === 'outlook' && (cloudConnection?.mailbox ?? oauth?.mailbox)) || 'personal';
  // Once the service has changed the way of signing in, it keeps its own servers.
  const takesServers = cloudConnection?.methodEpoch === undefined;
  const choosesServers =
    isManaged && approvedImap && personalImap && takesServers && !cloudConnection?.imapServers;
  const ownServers = isManaged && personalImap && (!choosesServers || fields.ownServers);
  return {
    canConnect: isOffered && (mailbox !== 'work' || outlookWorkEnabled),
    mailbox,
    choosesServers,
    sendsServers: ownServers && takesServers,
    hasPreset: findProviderPreset(account.provider) !== undefined,
    needsPassword:
      isManaged &&
      (cloudConnection !== undefined || (ownServers && !areSavedServers(account, fields.servers))),
  };
}

/** The stored password may only be sent to the servers that it was stored for. */
function areSavedServers({ imap, smtp }: PublicMailAccount, typed: PersonalImapServers): boolean {
  return (
    imap?.host === typed.imapHost.trim().toLowerCase() &&
    imap.port === 993 &&
    imap.secure &&
    smtp?.host === typed.smtpHost.trim().toLowerCase() &&
    smtp.port === typed.smtpPort &&
    smtp.secure === (typed.smtpPort === 465)
  );
}

export function reconnectCall(
  account: PublicMailAccount,
  provider: CloudProvider,
  { password, servers, login }: ReconnectFields,
  { mailbox, sendsServers }: ConnectionForm,
): ConnectCall {
  const { id: accountId, cloudConnection } = account;
  if (provider !== 'custom') {
    const isNewOutlook = provider === 'outlook' && !cloudConnection;
    return {
      operation: 'connectCloudMailbox',
      input: { provider, accountId, ...(isNewOutlook && { mailbox }) },
    };
  }
  const logins = cleanLoginOptions(login);
  return {
    operation: 'connectManagedImapMailbox',
    input: {
      accountId,
      ...(password && { password }),
      ...(sendsServers && { servers, ...(logins && { login: logins }) }),
    },
  };
}
