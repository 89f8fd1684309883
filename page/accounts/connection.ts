import type {
  BrowserSignInProvider,
  MailProviderKey,
  MicrosoftConfiguration,
  PersonalImapServers,
} from '../../shared/accounts/account.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import type { ConnectCloudMailboxInput, ConnectManagedImapInput } from '../../shared/connected/operations.ts';
import type { ConnectCall } from './connect-call.ts';
import {
  cleanLoginOptions,
  DEFAULT_SERVERS,
  type LoginOptions,
  type MailServers,
  trimServerHosts,
} from './mail-servers.ts';
import {
  browserSignInProvider,
  findProviderPreset,
  isApprovedImapDomain,
  MICROSOFT_DEFAULTS,
  type ProviderPreset,
  providerOfAddress,
  signInPageName,
  yandexShortLogin,
} from './provider-presets.ts';

/** Everything the user can fill in or choose to connect a mailbox. */
export type ConnectForm = {
  provider: MailProviderKey;
  /** By the user, not by the program at the start or after the address. */
  isProviderChosen: boolean;
  method: 'browser' | 'password';
  /** Otherwise on all devices, where the sync service can do that. */
  onThisPc: boolean;
  email: string;
  displayName: string;
  username: string;
  password: string;
  servers: MailServers;
  managedServers: PersonalImapServers;
  loginOptions: LoginOptions;
  /** Own servers although the sync service knows those of the domain. */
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
 * The form with the provider of its address. A password must not reach the servers of another one: those of a domain
 * that nobody knows are asked for, unless the user has said whose they are.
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
 * How the mailbox will be connected: by the sync service for all devices (through the browser, or with a password),
 * or on this computer (with the user's own Microsoft application, through the browser, or with a password).
 */
export type ConnectWay = 'cloud' | 'managed' | 'microsoft' | 'browser' | 'password';

export type Connection = {
  way: ConnectWay;
  /** A sign-in in the browser and a password both open the mailbox. */
  choosesMethod: boolean;
  /** Whose page opens in the browser; absent when no browser is needed. */
  signInName: string | undefined;
  placeMatters: boolean;
  /** Nothing can be connected on all devices until the sync service has said what it can do. */
  waitsFor: CloudMailCapabilities['discovery'];
  choosesMailboxType: boolean;
  choosesServers: boolean;
  /** The mailbox's servers go to the sync service: the provider's, or those that the user names. */
  ownServers: boolean;
  preset: ProviderPreset | undefined;
};

export function connectionOf(form: ConnectForm, capabilities: CloudMailCapabilities): Connection {
  const { provider, onThisPc } = form;
  const { providers, imapDomains = [], personalImap = false, outlookWorkEnabled = false } = capabilities;
  const page = browserSignInProvider(provider);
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
  preset: ProviderPreset | undefined,
): Pick<ConnectManagedImapInput, 'servers' | 'login'> {
  const short = yandexShortLogin(preset, form.email.trim());
  const login = cleanLoginOptions({ ...short, ...cleanLoginOptions(form.loginOptions) });
  return {
    servers: preset?.servers ?? form.managedServers,
    ...(login && { login }),
  };
}
