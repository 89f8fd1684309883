import type { MicrosoftConfiguration, PersonalImapServers } from '../../shared/accounts/account.ts';
import {
  type BrowserSignInProvider,
  hasBrowserSignIn,
  type MailProviderKey,
  type MailServers,
  signInPageName,
} from '../../shared/accounts/presets.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import type { ConnectCloudMailboxInput, ConnectManagedImapInput } from '../../shared/connected/operations.ts';
import type { ConnectCall } from './connect-call.ts';
import { cleanLoginOptions, DEFAULT_SERVERS, type LoginOptions, trimServerHosts } from './mail-servers.ts';
import {
  findProviderPreset,
  isApprovedImapDomain,
  MICROSOFT_DEFAULTS,
  type PasswordPreset,
  providerOfAddress,
  yandexShortLogin,
} from './provider-presets.ts';

/** The form for connecting a mailbox. */
export type ConnectForm = {
  provider: MailProviderKey;
  /** By the user, not by the program at the start or after the address. */
  isProviderChosen: boolean;
  method: 'browser' | 'password';
  /** Connect on this computer only, even if the sync service could connect it for all devices. */
  onThisPc: boolean;
  email: string;
  displayName: string;
  username: string;
  password: string;
  servers: MailServers;
  managedServers: PersonalImapServers;
  loginOptions: LoginOptions;
  /** Use other servers than those that the sync service knows for the domain. */
  ownServers: boolean;
  microsoft: MicrosoftConfiguration;
};

export const EMPTY_CONNECT_FORM: ConnectForm = {
  provider: 'yandex',
  isProviderChosen: false,
  method: 'browser',
  onThisPc: false,
  email: '',
  displayName: '',
  username: '',
  password: '',
  servers: DEFAULT_SERVERS,
  managedServers: { imapHost: '', smtpHost: '', smtpPort: 465 },
  loginOptions: {},
  ownServers: false,
  microsoft: MICROSOFT_DEFAULTS,
};

/**
 * Chooses the provider that the address belongs to, because a password must never reach another provider's servers.
 * For unknown domains the form asks for the servers, unless the user chose the provider.
 */
export function withOwnProvider(form: ConnectForm): ConnectForm {
  const { email, isProviderChosen } = form;
  if (isProviderChosen && form.provider === 'custom') return form;
  const isUnknown = /@.+\../.test(email) && !isProviderChosen;
  const provider = providerOfAddress(email) ?? (isUnknown ? 'custom' : form.provider);
  if (provider === form.provider) return form;
  return { ...form, provider, isProviderChosen: false, method: 'password' };
}

/**
 * "cloud" and "managed" connect through the sync service, in the browser or with a password. The others connect on
 * this computer: with the user's own Microsoft application, in the browser or with a password.
 */
export type ConnectWay = 'cloud' | 'managed' | 'microsoft' | 'browser' | 'password';

export type Connection = {
  way: ConnectWay;
  /** Whether the user can choose between the browser and a password. */
  choosesMethod: boolean;
  /** The name of the sign-in page, if one is needed. */
  signInName: string | undefined;
  placeMatters: boolean;
  /** Set until the sync service has reported what it can connect. */
  waitsFor: CloudMailCapabilities['discovery'];
  choosesMailboxType: boolean;
  choosesServers: boolean;
  /** Whether the form sends the mailbox's servers to the sync service. */
  ownServers: boolean;
  preset: PasswordPreset | undefined;
};

export function connectionOf(form: ConnectForm, capabilities: CloudMailCapabilities): Connection {
  const { provider, onThisPc } = form;
  const { providers, imapDomains = [], personalImap = false, outlookWorkEnabled = false } = capabilities;
  const page = hasBrowserSignIn(provider) ? provider : undefined;
  const browser = form.method === 'browser' ? page : undefined;
  const signIn = provider === 'outlook' ? provider : browser;
  const inCloud = signIn !== undefined && providers.includes(signIn);
  const approved = provider === 'custom' && isApprovedImapDomain(form.email, imapDomains);
  const manageable = !signIn && (approved || personalImap);

  let way: ConnectWay = 'password';
  if (inCloud && !onThisPc) way = 'cloud';
  else if (manageable && !onThisPc) way = 'managed';
  else if (provider === 'outlook') way = 'microsoft';
  else if (browser) way = 'browser';

  const choosesServers = way === 'managed' && approved && personalImap;
  return {
    way,
    choosesMethod: page !== undefined,
    signInName: signIn && signInPageName(provider),
    placeMatters: inCloud || manageable || capabilities.discovery !== undefined,
    waitsFor: onThisPc ? undefined : capabilities.discovery,
    choosesMailboxType: way === 'cloud' && provider === 'outlook' && outlookWorkEnabled,
    choosesServers,
    ownServers: way === 'managed' && personalImap && (!choosesServers || form.ownServers),
    preset: signIn ? undefined : findProviderPreset(provider),
  };
}

export function connectCall(form: ConnectForm, connection: Connection): ConnectCall {
  const { provider, password } = form;
  const email = form.email.trim();
  const name = form.displayName.trim();
  const displayName = name || (email.split('@')[0] ?? '');
  switch (connection.way) {
    case 'cloud': {
      const mailbox = connection.choosesMailboxType ? form.microsoft.mailbox : 'personal';
      return {
        operation: 'connectCloudMailbox',
        input: {
          provider: provider as ConnectCloudMailboxInput['provider'],
          ...(name && { displayName: name }),
          ...(provider === 'outlook' && { mailbox }),
        },
      };
    }
    case 'managed':
      return {
        operation: 'connectManagedImapMailbox',
        input: {
          email,
          password,
          ...(name && { displayName: name }),
          ...(connection.ownServers && managedServers(form, connection.preset)),
        },
      };
    case 'microsoft':
      return { operation: 'connectMicrosoft', input: { ...form.microsoft, email, displayName } };
    case 'browser':
      return { operation: 'accountConnectMailOAuth', input: provider as BrowserSignInProvider };
    case 'password': {
      const username = form.username.trim();
      const own = { ...(username && { username }), ...trimServerHosts(form.servers) };
      return {
        operation: 'addAccount',
        input: { provider, email, displayName, password, ...(provider === 'custom' && own) },
      };
    }
  }
}

function managedServers(
  form: ConnectForm,
  preset: PasswordPreset | undefined,
): Pick<ConnectManagedImapInput, 'servers' | 'login'> {
  const short = yandexShortLogin(preset, form.email.trim());
  const login = cleanLoginOptions({ ...short, ...cleanLoginOptions(form.loginOptions) });
  return {
    servers: preset?.servers ?? form.managedServers,
    ...(login && { login }),
  };
}
