import { execFile } from 'node:child_process';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import tls, { createServer } from 'node:tls';
import { promisify } from 'node:util';
import { afterEach, expect, test, vi } from 'vitest';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { serveLocally } from '../../../tests/serve-locally.ts';

const run = promisify(execFile);

const AUTHORITIES = `
  [ca]
  default_ca = authority
  [authority]
  database = index
  serial = serial
  rand_serial = yes
  new_certs_dir = .
  default_md = sha256
  policy = names
  x509_extensions = extensions
  unique_subject = no
  [names]
  commonName = supplied
  [extensions]
  basicConstraints = CA:TRUE`;

const builtIn = tls.getCACertificates('default');
afterEach(() => {
  vi.unstubAllEnvs();
  tls.setDefaultCACertificates(builtIn);
});

/** Returns a function that ends the program and everything it has started. */
async function start(profile: string) {
  const desktop = await startDesktop('darwin');
  desktop.becomeReady();
  const { trustSystemCertificates } = await import('./system-certificates.ts');
  const stop = await trustSystemCertificates(profile);
  return {
    async close() {
      stop();
      await desktop.close();
    },
  };
}

/** Starts a server whose authority has renewed its certificate. The system still has the expired certificate and the root. */
async function startRenewed(cwd: string) {
  const openssl = (command: string) => run('openssl', command.split(' '), { cwd });
  const newKey = '-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes';
  await writeFile(join(cwd, 'index'), '');
  await writeFile(join(cwd, 'ca.cnf'), AUTHORITIES.replaceAll('\n  ', '\n'));
  await openssl(`req -x509 ${newKey} -subj /CN=Root -keyout root.key -out root.pem`);
  await openssl(`req ${newKey} -subj /CN=Authority -keyout authority.key -out authority.csr`);
  const sign = 'ca -batch -notext -config ca.cnf -in authority.csr';
  const expired = '-startdate 20200101000000Z -enddate 20210101000000Z';
  await openssl(`${sign} -selfsign -keyfile authority.key ${expired} -out expired.pem`);
  await openssl(`${sign} -cert root.pem -keyfile root.key -days 3 -out renewed.pem`);
  const server = '-subj /CN=localhost -addext subjectAltName=DNS:localhost';
  await openssl(`req ${newKey} ${server} -keyout server.key -out server.csr`);
  await openssl(
    'x509 -req -in server.csr -copy_extensions copy -CA renewed.pem -CAkey authority.key -CAcreateserial -out server.pem',
  );
  const { stdout: key } = await run('cat', ['server.key'], { cwd });
  const { stdout: cert } = await run('cat', ['server.pem', 'renewed.pem'], { cwd });
  const { stdout: store } = await run('cat', ['expired.pem', 'root.pem'], { cwd });

  const web = createServer({ key, cert }, (socket) => {
    socket.on('error', () => {});
    socket.once('data', () => socket.end('HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nПисьмо'));
  });
  return { store, service: await serveLocally(web) };
}

test('servers trusted only by the system can be reached, without delaying the start', async () => {
  const { path: cwd } = temporaryFolder('certificates');
  const { store, service } = await startRenewed(cwd);
  await using _ = service;
  const letter = () => fetch(`https://localhost:${service.port}`).then((answer) => answer.text());
  const systemStore = join(cwd, 'store.pem');
  vi.stubEnv('SSL_CERT_FILE', systemStore);
  await writeFile(systemStore, store);

  const first = await start(cwd);
  await expect(letter()).rejects.toThrow('fetch failed');
  await expect.poll(() => letter().catch(() => '')).toBe('Письмо');
  await first.close();

  // From now on the system doesn't answer.
  await rm(systemStore);
  await run('mkfifo', [systemStore]);
  tls.setDefaultCACertificates(builtIn);
  await expect(letter()).rejects.toThrow('fetch failed');
  const second = await start(cwd);
  expect(await letter()).toBe('Письмо');
  await second.close();
});
