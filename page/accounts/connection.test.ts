/*
 * Checks the two steps from a filled form to the call for the main process: `connectionOf` decides
 * the way from the form and the service's capabilities, and `connectCall` builds the operation and
 * its input. Each row of the table lays its own fields over one common form and compares the
 * complete call. The last test covers the question of where to connect and the waiting for the
 * service's answer.
 */
import { expect, test } from 'vitest';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { type ConnectForm, connectCall, connectionOf, EMPTY_CONNECT_FORM } from './connection.ts';

const NOTHING: CloudMailCapabilities = { providers: [] };
/**
 * `outlookWorkEnabled` is left out and so counts as false. That is why the first work mailbox
 * below is sent as "personal". The domain matches the address in `filled`, which makes a custom
 * provider approved.
 */
const EVERYTHING: CloudMailCapabilities = {
  providers: ['outlook', 'yandex', 'gmail'],
  personalImap: true,
  imapDomains: ['studio.example'],
};
const filled: ConnectForm = {
  ...EMPTY_CONNECT_FORM,
  email: ' anna@studio.example ',
  password: 'secret',
};
const custom: Partial<ConnectForm> = { provider: 'custom' };
/**
 * The provider is still "yandex" from the empty form. The password method rules out the browser
 * sign-in, so `personalImap` leads to "managed" although the service lists Yandex for "cloud". The
 * capitals must survive in the address and the short login.
 */
const yandexPassword: Partial<ConnectForm> = { method: 'password', email: 'Anna.B@Yandex.ru' };
/**
 * These can only come from the provider's preset, because the form's own `managedServers` have
 * empty hosts.
 */
const yandexServers = { imapHost: 'imap.yandex.ru', smtpHost: 'smtp.yandex.ru', smtpPort: 465 };

// `input` is unknown because each operation takes another shape. A row must list every member that
// the call defines: where `displayName` is absent, the call must not send one.
test.each<{
  name: string;
  form: Partial<ConnectForm>;
  service: CloudMailCapabilities;
  operation: string;
  input: unknown;
}>([
  {
    name: 'Gmail in the browser',
    form: { provider: 'gmail' },
    service: NOTHING,
    operation: 'accountConnectMailOAuth',
    input: 'gmail',
  },
  {
    name: 'Gmail in the browser on all devices',
    form: { provider: 'gmail', displayName: ' Личная ' },
    service: EVERYTHING,
    operation: 'connectCloudMailbox',
    input: { provider: 'gmail', displayName: 'Личная' },
  },
  {
    name: 'Gmail on this computer although all devices are possible',
    form: { provider: 'gmail', onThisPc: true },
    service: EVERYTHING,
    operation: 'accountConnectMailOAuth',
    input: 'gmail',
  },
  {
    name: 'Outlook with a work mailbox that the service does not take',
    form: { provider: 'outlook', microsoft: { clientId: '', tenant: '', mailbox: 'work' } },
    service: EVERYTHING,
    operation: 'connectCloudMailbox',
    input: { provider: 'outlook', mailbox: 'personal' },
  },
  {
    name: 'Outlook with a work mailbox',
    form: { provider: 'outlook', microsoft: { clientId: '', tenant: '', mailbox: 'work' } },
    service: { ...EVERYTHING, outlookWorkEnabled: true },
    operation: 'connectCloudMailbox',
    input: { provider: 'outlook', mailbox: 'work' },
  },
  {
    name: 'Outlook on this computer',
    form: { provider: 'outlook', microsoft: { clientId: 'app', tenant: '', mailbox: 'personal' } },
    service: NOTHING,
    operation: 'connectMicrosoft',
    input: {
      clientId: 'app',
      tenant: '',
      mailbox: 'personal',
      email: 'anna@studio.example',
      displayName: 'anna',
    },
  },
  {
    name: 'a provider whose servers are known',
    form: { provider: 'mailru' },
    service: NOTHING,
    operation: 'addAccount',
    input: { provider: 'mailru', email: 'anna@studio.example', displayName: 'anna', password: 'secret' },
  },
  {
    name: 'own servers',
    form: {
      ...custom,
      username: ' anna ',
      servers: {
        imap: { host: ' imap.studio.example ', port: 993, secure: true },
        smtp: { host: 'smtp.studio.example', port: 587, secure: false },
      },
    },
    service: NOTHING,
    operation: 'addAccount',
    input: {
      provider: 'custom',
      email: 'anna@studio.example',
      displayName: 'anna',
      password: 'secret',
      username: 'anna',
      imap: { host: 'imap.studio.example', port: 993, secure: true },
      smtp: { host: 'smtp.studio.example', port: 587, secure: false },
    },
  },
  {
    name: 'Yandex with a password on all devices, signed in with the short login',
    form: yandexPassword,
    service: EVERYTHING,
    operation: 'connectManagedImapMailbox',
    input: {
      email: 'Anna.B@Yandex.ru',
      password: 'secret',
      servers: yandexServers,
      login: { imapUsername: 'Anna.B', smtpUsername: 'Anna.B' },
    },
  },
  {
    name: 'Yandex with a login that the user typed',
    form: { ...yandexPassword, loginOptions: { imapUsername: ' ', smtpUsername: 'sender' } },
    service: EVERYTHING,
    operation: 'connectManagedImapMailbox',
    input: {
      email: 'Anna.B@Yandex.ru',
      password: 'secret',
      servers: yandexServers,
      login: { imapUsername: 'Anna.B', smtpUsername: 'sender' },
    },
  },
  {
    name: 'a domain that the service knows',
    form: custom,
    service: EVERYTHING,
    operation: 'connectManagedImapMailbox',
    input: { email: 'anna@studio.example', password: 'secret' },
  },
  {
    name: 'own servers for a domain that the service knows',
    form: {
      ...custom,
      ownServers: true,
      managedServers: { imapHost: 'a.example', smtpHost: 'b.example', smtpPort: 587 },
    },
    service: EVERYTHING,
    operation: 'connectManagedImapMailbox',
    input: {
      email: 'anna@studio.example',
      password: 'secret',
      servers: { imapHost: 'a.example', smtpHost: 'b.example', smtpPort: 587 },
    },
  },
])('$name is connected by $operation', ({ form: fields, service, operation, input }) => {
  // The merge is shallow, so a row that sets `microsoft`, `servers` or `managedServers` replaces
  // the whole object.
  const form = { ...filled, ...fields };
  // The same form goes into both functions, as `connectCall` relies on a connection that was
  // derived from it.
  expect(connectCall(form, connectionOf(form, service))).toEqual({ operation, input });
});

test('the question where to connect a mailbox appears only if there is a choice', () => {
  // The service can't connect anything yet, but a set `discovery` means that its answer is still
  // open.
  const offline: CloudMailCapabilities = { providers: [], discovery: 'pending' };
  // The form is Yandex in the browser. No provider is listed, personal IMAP is off and no
  // discovery runs, so this computer is the only place.
  expect(connectionOf(filled, NOTHING)).toMatchObject({
    placeMatters: false,
    waitsFor: undefined,
  });
  // The choice is offered before the answer arrives, and the form has to wait for it.
  expect(connectionOf(filled, offline)).toMatchObject({
    placeMatters: true,
    waitsFor: 'pending',
  });
  // Choosing this computer ends the waiting, since a local connection doesn't depend on the
  // service. The question stays, so that the user can change the answer.
  expect(connectionOf({ ...filled, onThisPc: true }, offline)).toMatchObject({
    placeMatters: true,
    waitsFor: undefined,
  });
});
