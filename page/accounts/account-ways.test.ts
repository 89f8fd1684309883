import { expect, test } from 'vitest';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { accountWays, type ChosenWay } from './account-ways.ts';

const EVERYTHING: CloudMailCapabilities = {
  providers: ['outlook', 'yandex', 'gmail'],
  personalImap: true,
  imapDomains: ['studio.example'],
};
const tls = (host: string, port: number) => ({ host, port, secure: true });
const startTls = (host: string) => ({ host, port: 587, secure: false });
const gmail = { provider: 'gmail', imap: tls('imap.gmail.com', 993) } as const;
const custom = {
  provider: 'custom',
  email: 'a@studio.example',
  imap: tls('imap.studio.example', 993),
} as const;
const outlook = (mailbox: 'personal' | 'work') => {
  const oauth = { clientId: 'app', tenant: '', mailbox, needsAuthorization: false };
  return { provider: 'outlook', oauth } as const;
};

test.each<{
  name: string;
  account: Partial<PublicMailAccount>;
  service?: CloudMailCapabilities;
  chosen?: Partial<ChosenWay>;
  ways: [screen: string, cloudProvider: string | undefined, canMoveToAllDevices: boolean];
}>([
  { name: 'Mail.ru', account: { provider: 'mailru' }, ways: ['password', 'custom', true] },
  {
    name: 'Mail.ru without IMAP at the service',
    account: { provider: 'mailru' },
    service: { providers: ['gmail'] },
    ways: ['password', undefined, false],
  },
  {
    name: 'Gmail with a password and STARTTLS',
    account: { ...gmail, smtp: startTls('smtp.gmail.com') },
    ways: ['password', 'custom', true],
  },
  {
    name: 'Gmail with a password on other servers, which only the browser can connect',
    account: { ...gmail, smtp: tls('relay.example', 465) },
    ways: ['password', 'gmail', true],
  },
  {
    name: 'Gmail with a port and an encryption that do not belong together',
    account: { ...gmail, smtp: tls('smtp.gmail.com', 587) },
    ways: ['password', 'gmail', true],
  },
  {
    name: 'Gmail from a password to the browser',
    account: { ...gmail, smtp: tls('smtp.gmail.com', 465) },
    chosen: { browser: true },
    ways: ['browser', 'gmail', true],
  },
  {
    name: 'Gmail whose new password has just been stored',
    account: { ...gmail, smtp: tls('smtp.gmail.com', 465) },
    chosen: { appPassword: true },
    ways: ['browser', 'custom', true],
  },
  {
    name: 'Gmail in the browser, set up for all devices',
    account: { ...gmail, authType: 'gmail-oauth' },
    chosen: { allDevices: true },
    ways: ['cloud', 'gmail', true],
  },
  { name: 'Outlook', account: outlook('personal'), ways: ['microsoft', 'outlook', true] },
  { name: 'Outlook for work', account: outlook('work'), ways: ['microsoft', 'outlook', false] },
  {
    name: 'own servers in a domain that the service knows',
    account: custom,
    service: { providers: [], imapDomains: ['studio.example'] },
    ways: ['password', 'custom', true],
  },
  {
    name: 'a connected mailbox while the service is away',
    account: { ...custom, cloudConnection: { id: 'c', status: 'reconnect_required' } },
    service: { providers: [] },
    ways: ['cloud', 'custom', false],
  },
])('$name: $ways', ({ account, service = EVERYTHING, chosen, ways }) => {
  const whole = { id: 'a', provider: 'custom', email: 'a@b.example', displayName: '', ...account } as const;
  const nothing = { browser: false, appPassword: false, allDevices: false };
  const found = accountWays(whole, service, { ...nothing, ...chosen });
  expect([found.screen, found.cloudProvider, found.canMoveToAllDevices]).toEqual(ways);
});
