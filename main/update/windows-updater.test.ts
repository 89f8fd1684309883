/*
 * Runs the Windows updater as a whole, from the feed file to the start of the installer. Requests
 * go to a local HTTP server whose answers are kept by path in `answers`, while the signature
 * check, the launch and the quitting are replaced. Each test has its own folder, which holds the
 * feed configuration and also serves as the temporary directory, so installers are really written
 * and deleted there.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { serveLocally } from '../../tests/serve-locally.ts';
import { removeAbandonedInstallers } from './installer-file.ts';
import { createWindowsUpdater } from './windows-updater.ts';

const FEED = 'https://updates.example/mail/latest.json';
/**
 * 64 hexadecimal digits, the form the configuration demands. `PROOF` has them in upper case, so
 * the comparison has to ignore case.
 */
const SIGNER = 'ab'.repeat(32);
const INSTALLER = Buffer.from('a program that installs the next version');
/**
 * The address is relative, the digest is in upper case and the notes have spaces around them, so a
 * successful update also shows that the manifest is normalized.
 */
const RELEASE = {
  version: '1.10.0',
  installer: 'Setup.EXE',
  sha256: createHash('sha256').update(INSTALLER).digest('hex').toUpperCase(),
  size: INSTALLER.length,
  notes: ' Поиск стал быстрее. ',
};
const PROOF = { certificate: SIGNER.toUpperCase(), version: '1.10.0.0', productName: 'Velmora Mail' };

type Answer = (response: ServerResponse) => void;
const answers = new Map<string, Answer>();
const requests: string[] = [];
const server = createServer((request, response) => {
  const path = request.url ?? '';
  requests.push(path);
  // A path without an entry gets no response at all, and its request stays open.
  answers.get(path)?.(response);
});
let port: number;
let folder: string;

beforeAll(async () => {
  const service = await serveLocally(server);
  port = service.port;
  // Vitest calls a function returned from `beforeAll` or `beforeEach` as the cleanup.
  return service.close;
});
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-updater-'));
  // The server's handler holds this same array, so it is emptied in place.
  requests.length = 0;
  publish(RELEASE);
  // `answers` outlives a test. Setting both paths again here undoes what the previous test put in
  // their place.
  answers.set('/mail/Setup.EXE', (response) => response.end(INSTALLER));
  return () => rm(folder, { recursive: true });
});

function publish(release: object) {
  answers.set('/mail/latest.json', (response) => response.end(JSON.stringify(release)));
}

/** Requests to the secure host are sent to this test's server. */
const fetchLocally: typeof fetch = (address, options) =>
  fetch(String(address).replace('https://updates.example', `http://127.0.0.1:${port}`), options);

type Dependencies = Parameters<typeof createWindowsUpdater>[0];
/**
 * Overrides for `app` are merged field by field, whereas an entry in `given` replaces the whole
 * dependency. The feed file is written even if `given` names another one.
 */
async function createUpdater(
  given: Partial<Dependencies> = {},
  app: Partial<Dependencies['app']> = {},
  configuration: object = { manifest: FEED, certificates: [SIGNER] },
) {
  const feedFile = join(folder, 'update-feed.json');
  await writeFile(feedFile, JSON.stringify(configuration));
  const started: string[] = [];
  const quit = vi.fn(async () => {});
  const updater = createWindowsUpdater({
    app: {
      platform: 'windows',
      isPackaged: true,
      version: '1.9.9',
      temporaryDirectory: folder,
      quit,
      ...app,
    },
    environment: {},
    feedFile,
    disabled: false,
    fetchImpl: fetchLocally,
    signature: async () => PROOF,
    // The file is read at the moment of launch, so an entry in `started` proves both its name and
    // its content at that time.
    launch: async (file) => {
      started.push(`${basename(file)}: ${await readFile(file)}`);
    },
    ...given,
  });
  return { ...updater, started, quit };
}
/**
 * The feed file is in the same folder but lacks the prefix, so only installer directories are
 * listed.
 */
const leftovers = async () => (await readdir(folder)).filter((name) => name.startsWith('velmora-update-'));

test('the installer of the confirmed version is started once, and the program quits', async () => {
  const { checkForUpdate, installUpdate, started, quit } = await createUpdater();
  const offer = { version: '1.10.0', notes: 'Поиск стал быстрее.' };
  // Two checks at the same time share one request, as the count below confirms.
  expect(await Promise.all([checkForUpdate(), checkForUpdate()])).toEqual([offer, offer]);
  expect(requests).toHaveLength(1);
  // Only the offered version can be installed. This refusal leaves the offer in place, since the
  // next call succeeds with it.
  await expect(installUpdate('1.9.10')).rejects.toThrow('Сначала проверьте наличие обновления.');

  // Not awaited yet, so that the next two calls meet an installation in progress.
  const installing = installUpdate('1.10.0');
  await expect(installUpdate('1.10.0')).rejects.toThrow('Сначала проверьте наличие обновления.');
  await expect(checkForUpdate()).rejects.toThrow('Установщик уже загружается.');
  await installing;
  expect(started).toEqual([`Velmora-Mail-1.10.0-setup-x64.exe: ${INSTALLER}`]);
  // `installUpdate` may resolve before the program is told to quit, so the test waits for that
  // call.
  await vi.waitUntil(() => quit.mock.calls.length === 1);
  await expect(checkForUpdate()).rejects.toThrow('Установщик уже запущен.');
  await expect(installUpdate('1.10.0')).rejects.toThrow('Установщик уже запущен.');
});

test.each<[string, Partial<Dependencies>, Partial<Dependencies['app']>]>([
  ['portable program', { environment: { PORTABLE_EXECUTABLE_FILE: 'D:\\Velmora.exe' } }, {}],
  ['build for tests', { disabled: true }, {}],
  ['program that runs from its sources', {}, { isPackaged: false }],
  ['program on macOS', {}, { platform: 'macos' }],
  ['build without a feed', { feedFile: 'no such file' }, {}],
])('a %s has no updates', async (_, given, app) => {
  const { getUpdateStatus, checkForUpdate } = await createUpdater(given, app);
  // There is no `error` here, unlike with a refused configuration: a build without updates is a
  // normal state.
  expect(await getUpdateStatus()).toEqual({ version: '1.9.9', enabled: false });
  await expect(checkForUpdate()).rejects.toThrow('Канал обновлений для этой сборки не настроен.');
});

// The address is checked before the certificates, so the empty configuration is reported for its
// missing address.
test.each([
  [{}, 'Не указан адрес обновлений.'],
  [{ manifest: FEED.replace('https', 'http') }, 'Адрес обновлений должен использовать HTTPS.'],
  [{ manifest: FEED, certificates: [] }, 'Укажите SHA-256 сертификата подписи обновлений.'],
  [{ manifest: FEED, certificates: ['ab'] }, 'Укажите SHA-256 сертификата подписи обновлений.'],
])('the configuration %j is refused with "%s"', async (configuration, error) => {
  const { getUpdateStatus } = await createUpdater({}, {}, configuration);
  expect(await getUpdateStatus()).toEqual({ version: '1.9.9', enabled: false, error });
});

const FOREIGN = 'Адрес установщика не соответствует каналу обновлений.';
const WRONG_FILE = 'Некорректная контрольная сумма или размер установщика.';
test.each([
  [{ version: '1.02.3' }, 'Некорректная версия обновления.'],
  [{ installer: 'http://updates.example/a.exe' }, 'Адрес обновлений должен использовать HTTPS.'],
  [{ installer: '//elsewhere.example/a.exe' }, FOREIGN],
  [{ installer: 'setup.msi?a.exe' }, FOREIGN],
  [{ installer: 'https://' }, 'Сервер обновлений вернул неверный ответ.'],
  [{ sha256: 'ab' }, WRONG_FILE],
  [{ size: 350 * 1024 ** 2 + 1 }, WRONG_FILE],
  [{ notes: 'я'.repeat(20_000) }, 'Описание обновления превышает лимит.'],
])('a release with %j is not offered', async (change, problem) => {
  const { checkForUpdate, installUpdate } = await createUpdater();
  // This check succeeds and leaves an offer. The failed one after it has to withdraw that offer,
  // or the last line would start an installation.
  await checkForUpdate();
  publish({ ...RELEASE, ...change });
  await expect(checkForUpdate()).rejects.toThrow(problem);
  await expect(installUpdate('1.10.0')).rejects.toThrow('Сначала проверьте наличие обновления.');
});

// The redirect leads to a path that does answer, so the failure comes from the redirect itself.
test.each<[string, Answer, string]>([
  [
    'leads elsewhere',
    (response) => response.writeHead(302, { Location: '/mail/Setup.EXE' }).end(),
    'Не удалось загрузить обновление. Проверьте подключение и повторите.',
  ],
  ['fails', (response) => response.writeHead(503).end(), 'Сервер обновлений вернул HTTP 503.'],
  ['is no JSON', (response) => response.end('<html>'), 'Сервер обновлений вернул неверный ответ.'],
])('a feed that %s is reported', async (_, answer, problem) => {
  answers.set('/mail/latest.json', answer);
  const { checkForUpdate } = await createUpdater();
  await expect(checkForUpdate()).rejects.toThrow(problem);
});

test('the running version and older ones are not offered', async () => {
  const { checkForUpdate } = await createUpdater({}, { version: '1.10.0' });
  expect(await checkForUpdate()).toBeNull();
  // Compared as text, `1.9.12` would rank above `1.10.0`; as numbers, 9 is below 10 in the second
  // part.
  publish({ ...RELEASE, version: '1.9.12' });
  expect(await checkForUpdate()).toBeNull();
});

const CHANGED = 'Контрольная сумма или размер установщика не совпадают.';
const FOREIGN_SIGNATURE = 'Сертификат или версия подписанного установщика не совпадают с ожидаемыми.';
// `content` replaces the server's answer for the installer, and `given` replaces dependencies of
// the updater.
test.each<{ what: string; problem: string; content?: Answer; given?: Partial<Dependencies> }>([
  {
    what: 'never ends',
    content(response) {
      // Sends the same bytes again and again until the client closes the connection, so the
      // download ends only if the size is checked while it arrives.
      const write = () => response.write(INSTALLER, () => response.destroyed || setImmediate(write));
      write();
    },
    problem: 'Размер установщика не совпадает с объявленным.',
  },
  { what: 'is cut short', content: (response) => response.end(INSTALLER.subarray(1)), problem: CHANGED },
  {
    what: 'has other bytes',
    // The length is right and every byte is zero, so only the digest can tell the difference.
    content: (response) => response.end(Buffer.alloc(INSTALLER.length)),
    problem: CHANGED,
  },
  {
    what: 'breaks off',
    content(response) {
      // One byte fewer is sent than the header promises before the connection is cut. That counts
      // as a failed download, whereas the shorter file above is a complete response with a wrong
      // size.
      response.writeHead(200, { 'Content-Length': INSTALLER.length });
      response.write(INSTALLER.subarray(1), () => response.destroy());
    },
    problem: 'Не удалось загрузить обновление. Проверьте подключение и повторите.',
  },
  {
    what: 'is signed by somebody else',
    given: { signature: async () => ({ ...PROOF, certificate: 'cd'.repeat(32) }) },
    problem: FOREIGN_SIGNATURE,
  },
  {
    what: 'is an older one',
    given: { signature: async () => ({ ...PROOF, version: '1.10.0.1' }) },
    problem: FOREIGN_SIGNATURE,
  },
  {
    what: 'is another program of the same maker',
    given: { signature: async () => ({ ...PROOF, productName: 'Velmora Notes' }) },
    problem: 'Подписанный файл не предназначен для Velmora Mail.',
  },
  {
    what: 'is exchanged while its signature is checked',
    given: {
      // The proof is valid although the file has changed, so only a check of the content after the
      // signature check can refuse it.
      async signature(file) {
        await writeFile(file, 'something else');
        return PROOF;
      },
    },
    problem: CHANGED,
  },
])('an installer that $what is never started, and its file is deleted', async (row) => {
  if (row.content) answers.set('/mail/Setup.EXE', row.content);
  const { checkForUpdate, installUpdate, started, quit } = await createUpdater(row.given);
  await checkForUpdate();
  await expect(installUpdate('1.10.0')).rejects.toThrow(row.problem);
  // Nothing was started, no installer directory is left and the program has not quit.
  expect([started, await leftovers(), quit.mock.calls]).toEqual([[], [], []]);
  // The offer remains valid.
  await expect(installUpdate('1.10.0')).rejects.toThrow(row.problem);
});

test('an installer replaced on the server needs another check for updates', async () => {
  const { checkForUpdate, installUpdate, started } = await createUpdater();
  await checkForUpdate();
  // The version stays the same and only the digest differs, so the updater has to read the feed
  // again before installing and compare more than the version.
  publish({ ...RELEASE, sha256: 'ab'.repeat(32) });
  await expect(installUpdate('1.10.0')).rejects.toThrow(
    'Предложение обновления изменилось. Проверьте обновления снова.',
  );
  // Here the offer is gone, unlike after a failed download, where a second attempt is still
  // allowed.
  await expect(installUpdate('1.10.0')).rejects.toThrow('Сначала проверьте наличие обновления.');
  expect(started).toEqual([]);
});

test('files of earlier updates are deleted, except for a download that may still be running', async () => {
  const [old, fresh, foreign] = ['velmora-update-old', 'velmora-update-new', 'other'].map((name) =>
    join(folder, name, 'setup.exe'),
  ) as [string, string, string];
  // One day, well past the hour after which a directory counts as abandoned.
  const yesterday = new Date(Date.now() - 86_400_000);
  for (const file of [old, fresh, foreign]) {
    await mkdir(dirname(file));
    await writeFile(file, '');
    // The times are set last, because creating the file inside changes the directory's
    // modification time. `other` is made old as well, so only its name protects it.
    if (file !== fresh) await utimes(dirname(file), yesterday, yesterday);
  }
  await removeAbandonedInstallers(folder);
  expect([old, fresh, foreign].map(existsSync)).toEqual([false, true, true]);
});
