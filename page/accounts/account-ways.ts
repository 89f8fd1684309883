import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import type { CloudProvider } from './cloud-provider.ts';
import { accountManagedServers } from './mail-servers.ts';
import {
  browserSignInProvider,
  findProviderPreset,
  isApprovedImapDomain,
  matchProviderPreset,
} from './provider-presets.ts';

/** What the user has chosen in the settings of a mailbox since they were opened. */
export type ChosenWay = {
  /** The browser instead of the password. */
  browser: boolean;
  /** An application password instead of the browser. */
  appPassword: boolean;
  /** The sync service instead of this computer. */
  allDevices: boolean;
};

type AccountWays = {
  /** Which settings the mailbox has: of how it signs in now, or of the way that was chosen. */
  screen: 'cloud' | 'microsoft' | 'browser' | 'password';
  /** As what the sync service connects the mailbox, when it can take such ones at all. */
  cloudProvider: CloudProvider | undefined;
  /** The sync service takes such a mailbox now. */
  isOffered: boolean;
  /** The sync service knows the servers of the mailbox's domain. */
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
  const page = browserSignInProvider(provider);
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
  // The account has its password before the settings are done with it.
  else if (page && (authType || chosen.browser || chosen.appPassword)) screen = 'browser';
  return {
    screen,
    cloudProvider,
    isOffered,
    approvedImap,
    canMoveToAllDevices: isOffered && (oauth?.mailbox !== 'work' || outlookWorkEnabled),
  };
}

/** Whether the mailbox is opened exactly as its provider's own servers want it. */
function hasPresetServers(account: PublicMailAccount): boolean {
  const { provider, imap, smtp } = account;
  if (!findProviderPreset(provider)) return false;
  if (!browserSignInProvider(provider)) return true;
  const servers = accountManagedServers(account);
  return (
    matchProviderPreset(servers)?.provider === provider &&
    imap?.port === 993 &&
    imap.secure &&
    smtp?.port === servers.smtpPort &&
    smtp.secure === (servers.smtpPort === 465)
  );
}
