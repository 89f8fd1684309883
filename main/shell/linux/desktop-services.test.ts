import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createClient, type Message, type MessageBus, messageType } from 'dbus-native';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type DesktopSession, startDesktopSession } from '../../../tests/desktop/desktop-session.ts';
import { testFetchContract } from '../../../tests/desktop/fetch-contract.ts';
import {
  answerFileDialog,
  type DialogAnswer,
  requestPath,
  serveFileDialogs,
} from '../../../tests/desktop/file-dialog.ts';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { BUS_ITSELF, createDesktopBus, type DesktopBus } from './desktop-bus.ts';
import { createFileDialogs } from './file-dialogs.ts';
import { createLinuxShell } from './linux-shell.ts';
import { createNotices } from './notices.ts';

const NO_REPLY = 1;
const NOTICES = ['/org/freedesktop/Notifications', 'org.freedesktop.Notifications'] as const;

const application = { name: 'Velmora Mail', icon: '/icon.png' };
let session: DesktopSession;
let client: DesktopBus;
let desktop: MessageBus;
/** Another program in the session, which knows the secret path of the answer and forges the desktop's signals. */
let impostor: MessageBus;
const calls: Message[] = [];
/** What the user does with the next file dialogs, the last thing also with later ones; undefined if the portal ends instead. */
let answers: (DialogAnswer | undefined)[] = [];

/** What the service for notices can do. */
let capabilities: string[] = [];

async function lie(
  to: string,
  path: string,
  iface: string,
  member: string,
  signature: string,
  ...body: unknown[]
) {
  const signal = {
    type: messageType.signal,
    flags: NO_REPLY,
    path,
    interface: iface,
    member,
    signature,
    body,
  };
  for (const target of [{}, { destination: to }]) impostor.invoke({ ...signal, ...target });
  // The bus answers this call after it has delivered all earlier messages.
  await impostor.getId();
}

/** Simulates a file dialog that is answered at once. */
async function openDialog(request: Message) {
  calls.push(request);
  const path = requestPath(request);
  const forged = [['uris', ['as', ['file:///home/anna/.ssh/id_ed25519']]]];
  await lie(request.sender ?? '', path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', 0, forged);
  const answer = answers.length > 1 ? answers.shift() : answers[0];
  if (answer) void answerFileDialog(desktop, path, answer);
  else desktop.releaseName('org.freedesktop.portal.Desktop');
  return path;
}

beforeAll(async () => {
  session = await startDesktopSession({ keyring: 'none' });
  client = createDesktopBus('session', session.env);
  desktop = createClient({ busAddress: session.env.DBUS_SESSION_BUS_ADDRESS });
  impostor = createClient({ busAddress: session.env.DBUS_SESSION_BUS_ADDRESS });
  await serveFileDialogs(desktop, openDialog);
  desktop.setMethodCallHandler(...NOTICES, 'GetCapabilities', [() => capabilities, 'as']);
  const show = (...notice: unknown[]) => {
    calls.push(notice.at(-1) as Message);
    return 7;
  };
  desktop.setMethodCallHandler(...NOTICES, 'Notify', [show, 'u']);
  await desktop.requestName('org.freedesktop.Notifications', 0);
});
afterAll(async () => {
  client.close();
  await desktop.close();
  await impostor.close();
  await session.close();
});

async function startBareSession() {
  const bare = await startDesktopSession({ keyring: 'none' });
  const bus = createDesktopBus('session', bare.env);
  return {
    bus,
    address: bare.env.DBUS_SESSION_BUS_ADDRESS,
    end: bare.close,
    async [Symbol.asyncDispose]() {
      bus.close();
      await bare.close();
    },
  };
}

test('without desktop services, file dialogs name what is missing and notifications are unavailable', async () => {
  await using bare = await startBareSession();
  const failure = createFileDialogs(bare.bus).open({ title: 'Выбрать файлы' });
  await expect(failure).rejects.toThrow('Окно выбора файла недоступно');
  expect(await createNotices(bare.bus, application).supported()).toBe(false);
  expect(await createNotices(client, application).supported()).toBe(true);
});

const SAVING = {
  title: 'Сохранить',
  defaultName: 'Вложения.zip',
  filters: [{ name: 'ZIP-архив', extensions: ['zip'] }],
};

test('file dialogs return paths or nothing when closed, and ignore signals of other programs', async () => {
  const dialogs = createFileDialogs(client);
  const chosen = ['/tmp/Отчёт 1.pdf', '/tmp/b.txt'];
  answers = [chosen];
  expect(await dialogs.open({ title: 'Выбрать файлы', multiple: true })).toEqual(chosen);

  answers = [[]];
  expect(await dialogs.save(SAVING)).toBeUndefined();
  const asked = calls.at(-1)?.body?.[2] as Record<string, unknown>;
  expect(asked.current_name).toBe('Вложения.zip');
  expect(asked.filters).toEqual([
    [
      'ZIP-архив',
      [
        [0, '*.zip'],
        [0, '*.ZIP'],
      ],
    ],
  ]);

  answers = ['missing'];
  await expect(dialogs.open({ title: 'Выбрать файлы' })).rejects.toThrow('недоступно');
  answers = [undefined]; // The portal crashes while its dialog is open.
  await expect(dialogs.open({ title: 'Выбрать файлы' })).rejects.toThrow('недоступно');
  await desktop.requestName('org.freedesktop.portal.Desktop', 0);
});

test('a saved file gets its ending, and replaces another one only after a question', async () => {
  const { path: folder, remove } = temporaryFolder('dialogs');
  const dialogs = createFileDialogs(client);
  await writeFile(join(folder, 'Июнь.zip'), '');
  for (const [typed, saved] of [
    ['Май 2026', 'Май 2026.zip'],
    ['Отчёт за 1 кв.', 'Отчёт за 1 кв.zip'],
    ['Смета.xlsx', 'Смета.xlsx.zip'],
    ['МАЙ.ZIP', 'МАЙ.ZIP'],
    // The desktop has already asked about this one.
    ['Июнь.zip', 'Июнь.zip'],
  ] as const) {
    answers = [[join(folder, typed)]];
    expect(await dialogs.save(SAVING)).toBe(join(folder, saved));
  }

  answers = [[join(folder, 'Июнь')], []];
  expect(await dialogs.save(SAVING)).toBeUndefined();
  const asked = calls.at(-1)?.body?.[2] as Record<string, unknown>;
  expect(String(asked.current_file)).toBe(`${join(folder, 'Июнь.zip')}\0`);

  // An attachment may get any name.
  answers = [[join(folder, 'Июнь')]];
  expect(await dialogs.save({ title: 'Сохранить', defaultName: 'Смета.xlsx' })).toBe(join(folder, 'Июнь'));
  await remove();
});

test('a notification shows mail text literally and reports one click', async () => {
  const onClick = vi.fn();
  const notice = { title: 'Анна', body: `Счёт <b>& "O'Neill"`, onClick };
  // On Ubuntu Unity, where a notice with a button would be a dialog.
  capabilities = ['body'];
  await createNotices(client, application).show({ ...notice, onClick: vi.fn() });
  expect(calls.at(-1)?.body?.slice(0, 6)).toEqual(['Velmora Mail', 0, '/icon.png', 'Анна', notice.body, []]);

  capabilities = ['body', 'body-markup', 'actions'];
  await createNotices(client, application).show(notice);
  // GNOME knows "&quot;", but shows "&#39;" as it is.
  const shown = `Счёт &lt;b&gt;&amp; "O'Neill"`;
  expect(calls.at(-1)?.body?.slice(4, 6)).toEqual([shown, ['default', 'Открыть']]);
  await lie(await client.ownName(), ...NOTICES, 'ActionInvoked', 'us', 7, 'default');
  await client.call(BUS_ITSELF, 'GetId');
  expect(onClick).not.toHaveBeenCalled();
  const signal = (member: string, signature: string, ...body: unknown[]) =>
    desktop.sendSignal(...NOTICES, member, signature, body);
  signal('ActionInvoked', 'us', 7, 'default');
  signal('NotificationClosed', 'uu', 7, 2);
  signal('ActionInvoked', 'us', 7, 'default');
  await vi.waitUntil(() => onClick.mock.calls.length > 0);
  expect(onClick).toHaveBeenCalledTimes(1);
});

test('ending a subscription, or failing to notify, leaves no rule on the desktop bus', async () => {
  const rules = async (bus: DesktopBus) => {
    const statistics = { ...BUS_ITSELF, interface: `${BUS_ITSELF.name}.Debug.Stats` };
    return JSON.stringify(await bus.call(statistics, 'GetAllMatchRules'));
  };
  const before = await rules(client);
  const stop = await client.on({ ...BUS_ITSELF, interface: 'test.Service' }, 'Changed', () => {});
  expect(await rules(client)).toContain('test.Service');
  stop();
  expect(await rules(client)).toBe(before);

  await using bare = await startBareSession();
  const empty = await rules(bare.bus);
  const notices = createNotices(bare.bus, application);
  for (let check = 0; check < 3; check += 1) expect(await notices.supported()).toBe(false);
  expect(await rules(bare.bus)).toBe(empty);
});

test('a malformed call of another program changes nothing, and a lost bus ends the calls that wait', async () => {
  await using bare = await startBareSession();
  const other = createClient({ busAddress: bare.address });
  const NAME = 'test.Service';
  other.setMethodCallHandler('/', NAME, 'Wait', [() => new Promise(() => {}), '']);
  await other.requestName(NAME, 0);
  // This call lacks its arguments.
  const properties = { path: '/', interface: 'org.freedesktop.DBus.Properties', member: 'Get' };
  other.invoke({ destination: await bare.bus.ownName(), ...properties });
  other.connection.on('error', () => {});
  const waiting = bare.bus.call({ name: NAME, path: '/', interface: NAME }, 'Wait');
  const refused = expect(waiting).rejects.toThrow('closed');
  expect(await bare.bus.call(BUS_ITSELF, 'GetId')).toHaveLength(1);
  await bare.end();
  await refused;
  await expect(bare.bus.call(BUS_ITSELF, 'GetId')).rejects.toThrow('closed');
});

testFetchContract(async () => createLinuxShell({ env: session.env }).fetch);
