import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { hasBrowserSignIn } from '../../shared/accounts/presets.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import type { CloudProvider } from './cloud-provider.ts';
import { accountManagedServers } from './mail-servers.ts';
import { findProviderPreset, isApprovedImapDomain, matchProviderPreset } from './provider-presets.ts';

/** The choices made since the settings were opened. */
export type ChosenWay = {
  /** Sign in through the browser instead of with a password. */
  browser: boolean;
  /** Use an application password instead of the browser. */
  appPassword: boolean;
  /** Connect through the sync service instead of this computer. */
  allDevices: boolean;
};

type AccountWays = {
  /** The dialog for the current or the newly chosen way of signing in. */
  screen: 'cloud' | 'microsoft' | 'browser' | 'password';
  /** How the sync service can connect the mailbox, if at all. */
  cloudProvider: CloudProvider | undefined;
  /** Whether the sync service currently accepts such mailboxes. */
  isOffered: boolean;
  /** Whether the sync service knows the servers of the mailbox's domain. */
  approvedImap: boolean;
  canMoveToAllDevices: boolean;
};

export function accountWays(
  account: PublicMailAccount,
  capabilities: CloudMailCapabilities,
  chosen: ChosenWay,
): AccountWays {
  const { provider, email, oauth, authType, cloudConnection } = account;
  const { providers, imapDomains = [], personalImap = false, outlookWorkEnabled = false } = capabilities;
  const hasPassword = !authType && !oauth && !cloudConnection;
  const movesPassword = personalImap && !chosen.browser && hasPassword && hasPresetServers(account);
  const page = hasBrowserSignIn(provider) ? provider : undefined;
  const ofBrowser = provider === 'outlook' ? provider : page;
  const cloudProvider = provider === 'custom' || movesPassword ? 'custom' : ofBrowser;

  const approvedImap = provider === 'custom' && isApprovedImapDomain(email, imapDomains);
  const isOffered =
    cloudProvider === 'custom'
      ? personalImap || (approvedImap && !cloudConnection?.imapServers)
      : cloudProvider !== undefined && providers.includes(cloudProvider);

  let screen: AccountWays['screen'] = 'password';
  if (cloudProvider && (cloudConnection || chosen.allDevices)) screen = 'cloud';
  else if (oauth || (provider === 'outlook' && chosen.browser)) screen = 'microsoft';
  // The account gets its password while the settings are still open, so the dialog must not change then.
  else if (page && (authType || chosen.browser || chosen.appPassword)) screen = 'browser';
  return {
    screen,
    cloudProvider,
    isOffered,
    approvedImap,
    canMoveToAllDevices: isOffered && (oauth?.mailbox !== 'work' || outlookWorkEnabled),
  };
}

/** Whether the mailbox uses its provider's standard servers. */
function hasPresetServers(account: PublicMailAccount): boolean {
  const { provider, imap, smtp } = account;
  if (!findProviderPreset(provider)) return false;
  if (!hasBrowserSignIn(provider)) return true;
  const servers = accountManagedServers(account);
  return (
    matchProviderPreset(servers)?.provider === provider &&
    imap?.port === 993 &&
    imap.secure &&
    smtp?.port === servers.smtpPort &&
    smtp.secure === (servers.smtpPort === 465)
  );
}
