import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { namedServers } from '../../tools/sandbox/mail-names.ts';
import { callBridge, startProgram } from '../../tools/sandbox/window-access.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { type OpenProgram, openProgram } from './harness.ts';

const ROOT = join(import.meta.dirname, '../..');
const run = promisify(execFile);
let app: OpenProgram;

beforeAll(async () => {
  app = await openProgram();
});
afterAll(() => app.close());

test('the window shows the mail of the accounts that getState names', async () => {
  const { accounts } = await app.call('getState');
  expect(accounts.map(({ email }) => email)).toEqual(sampleAccounts.map(({ email }) => email));
  await app.page.getByText('План выставки: залы, свет и даты монтажа').first().waitFor();
});

test('a letter sent from one account arrives in the other', async () => {
  const { accounts } = await app.call('getState');
  const [sender, recipient] = accounts;
  const letter = { to: recipient?.email ?? '', subject: 'Ключи от мастерской', text: 'Лежат у вахтёра.' };
  const delivery = await app.call('sendMessage', { accountId: sender?.id ?? '', ...letter });
  expect(delivery).toMatchObject({ accepted: [recipient?.email], rejected: [], sentCopySaved: true });

  await app.page.getByRole('button', { name: 'Обновить' }).first().click();
  await app.page.getByText('Ключи от мастерской').first().click();
  await app.letter.getByText('Лежат у вахтёра.').waitFor();
});

test('no file of the profile contains an unencrypted password, address or letter', async () => {
  const entries = await readdir(app.profile, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  expect(files.map(({ name }) => name)).toContain('accounts.vault');
  const secrets = [...sampleAccounts.flatMap(({ email, password }) => [email, password]), 'План выставки'];
  for (const { parentPath, name } of files) {
    const bytes = await readFile(join(parentPath, name)).catch(() => Buffer.alloc(0));
    const found = secrets.filter((text) => bytes.includes(text) || bytes.includes(text, 0, 'utf16le'));
    expect(found, name).toEqual([]);
  }
});

test('a mailbox opens whose server has a certificate that only the system trusts', async () => {
  const { NODE_EXTRA_CA_CERTS, ...env }: NodeJS.ProcessEnv = app.env;
  const system = { SSL_CERT_FILE: NODE_EXTRA_CA_CERTS, VELMORA_PROFILE: join(app.profile, '../trusting') };
  await using program = await startProgram({ ...env, ...system }, app.standIns);
  const servers = namedServers(app.imap, app.smtp);
  for (const { email, password } of sampleAccounts) {
    const mailbox = { provider: 'custom', email, password, ...servers } as const;
    expect(await callBridge(program.page, 'addAccount', mailbox)).toMatchObject({ email });
  }
});

test('the sandbox command says in one line where everything is, and leaves nothing behind', async () => {
  const command = ['tools/sandbox/sandbox-command.ts', '--json', '--no-account', '--messages', '3'];
  const sandbox = spawn(process.execPath, command, { cwd: ROOT, stdio: ['ignore', 'pipe', 'inherit'] });
  const [line] = await once(createInterface({ input: sandbox.stdout }), 'line');
  const { browser, profile, mail } = JSON.parse(line);
  expect(browser).toMatch(/^ws:\/\/127\.0\.0\.1:\d+\//);
  expect(mail).toMatchObject({ host: 'localhost', smtpSecure: true, accounts: [{}, {}] });
  expect(existsSync(profile)).toBe(true);

  sandbox.kill('SIGTERM');
  await once(sandbox, 'exit');
  expect(existsSync(profile)).toBe(false);
  const { stdout } = await run('ps', ['-eo', 'args']);
  expect(stdout).not.toContain(profile);
});
