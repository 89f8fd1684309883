import { once } from 'node:events';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'electron-builder';
import { build as compile } from 'rolldown';
import { expect, test, vi } from 'vitest';
import type { OperationName, OperationTable } from '../../shared/bridge/operations.ts';
import { isWholeCopy } from '../../tests/archive/whole-copy.ts';
import { trustedCertificate } from '../../tests/mail-servers/certificate.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { startOwned, temporaryFolder } from '../../tests/owned-process.ts';
import { testAccount } from '../../tests/test-account.ts';
import { buildProgram } from '../build-program.ts';
import { buildPageIfOlder } from '../page-build/build-page.ts';
import { installers } from './installers.ts';

/** Lets the packager build the program around an empty Electron. */
async function packProgram(folder: string): Promise<string> {
  const electronDist = join(folder, 'electron');
  await mkdir(join(electronDist, 'locales'), { recursive: true });
  await mkdir(join(electronDist, 'resources'));
  for (const name of ['electron', 'LICENSE', 'locales/ru.pak']) await writeFile(join(electronDist, name), '');
  await Promise.all([buildPageIfOlder(), buildProgram()]);
  const config = { ...installers, electronDist, electronFuses: null, asar: false };
  const output = join(folder, 'Почта и файлы');
  await build({ config: { ...config, directories: { ...installers.directories, output } }, linux: ['dir'] });
  return join(output, 'linux-unpacked/resources/app');
}

async function startPacked(program: string, folder: string, env: NodeJS.ProcessEnv) {
  const driver = join(folder, 'driver.mjs');
  const input = join(import.meta.dirname, '../../tests/electron-double/packaged-program-driver.ts');
  await compile({ input, platform: 'node', logLevel: 'warn', output: { file: driver } });
  const owned = startOwned(process.execPath, ['--no-strip-types', driver, program], env);
  const answers = createInterface({ input: owned.stdout })[Symbol.asyncIterator]();
  async function ask(expression: string) {
    owned.stdin.write(`${expression}\n`);
    const { value, done } = await answers.next();
    if (done) throw new Error(`The program has ended: ${owned.errors()}`);
    const answer = JSON.parse(value);
    if (answer.failure) throw new Error(answer.failure);
    return answer.value;
  }
  return {
    ...owned,
    ask,
    call: <Name extends OperationName>(
      name: Name,
      ...input: Parameters<OperationTable[Name]>
    ): ReturnType<OperationTable[Name]> => ask(`velmora.${name}(${JSON.stringify(input[0])})`) as never,
  };
}

test('the packed program needs nothing beside it: it opens, downloads mail and searches it', async () => {
  const folder = temporaryFolder('package');
  const program = await packProgram(folder.path);
  expect(await readdir(program)).toEqual(['build-assets', 'dist', 'package.json']);
  const licenses = await readFile(join(program, '../LICENSES.packages.txt'), 'utf8');
  // One licence each from the code, the window's font and a font for PDF files.
  const marks = ['===== imapflow ', 'The Inter Project Authors', 'LIBERATION FONT SOFTWARE'];
  expect(marks.filter((mark) => !licenses.includes(mark))).toEqual([]);

  const anna = { email: 'anna@example.test', password: 'secret' };
  await using imap = await startDovecot({ users: [anna] });
  await using smtp = await startSmtp({ users: [anna] });
  const source = 'From: boris@example.test\r\nSubject: Plan\r\n\r\nThe lighthouse is painted on Friday.\r\n';
  await imap.addMessages(anna.email, 'INBOX', [{ source }]);
  const certificate = join(folder.path, 'certificate.pem');
  await writeFile(certificate, (await trustedCertificate()).cert);
  const app = await startPacked(program, folder.path, {
    ...process.env,
    NODE_EXTRA_CA_CERTS: certificate,
    VELMORA_PROFILE: join(folder.path, 'профиль'),
  });
  expect(await app.ask("fetch('/index.html').then((file) => file.text())")).toContain('<title>Velmora Mail');

  const { id: _, ...account } = testAccount(anna, imap, smtp);
  await app.call('addAccount', account);
  await vi.waitUntil(async () => {
    const { accounts } = await app.call('getMailArchiveStatus');
    return accounts.some(isWholeCopy);
  });
  const found = await app.call('listMessages', { query: 'lighthouse', cacheOnly: true });
  expect(found.messages).toMatchObject([{ subject: 'Plan' }]);
  app.stdin.end();
  await once(app.stdout, 'end');
  expect(app.errors()).toBe('');
});
