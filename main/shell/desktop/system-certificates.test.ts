import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { serveLocally } from '../../../tests/serve-locally.ts';

const run = promisify(execFile);
const MODULE = join(import.meta.dirname, 'system-certificates.ts');
const CONNECT = `
  const { trustSystemCertificates } = await import(process.argv[1]);
  await trustSystemCertificates();
  const answer = await fetch('https://localhost:' + process.argv[2]);
  console.log(await answer.text());`;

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

test('an authority that has expired does not hide its renewed one, which the server sends', async () => {
  const { path: cwd } = temporaryFolder('certificates');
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
  await writeFile(join(cwd, 'store.pem'), store);

  const web = createServer({ key, cert }, (socket) => {
    socket.on('error', () => {});
    socket.once('data', () => socket.end('HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nПисьмо'));
  });
  await using service = await serveLocally(web);
  const env = { ...process.env, SSL_CERT_FILE: join(cwd, 'store.pem') };
  const args = ['--eval', CONNECT, MODULE, `${service.port}`];
  expect(await run(process.execPath, args, { env })).toMatchObject({ stdout: 'Письмо\n', stderr: '' });
});
