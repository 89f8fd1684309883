import { createHash } from 'node:crypto';
import { Transform } from 'node:stream';
import { connect, createServer } from 'node:tls';
import { serveLocally } from '../serve-locally.ts';
import type { Dovecot } from './dovecot.ts';

/**
 * Adds Gmail's extension to IMAP: a letter has the same lasting number in all folders that stand for its labels.
 * `addLabelled()` adds letters. The sent bytes are counted, as Google does.
 */
export async function startGmailImap(dovecot: Dovecot) {
  const sent = { bytes: 0 };
  const server = createServer({ cert: dovecot.certificate.cert, key: dovecot.certificate.key }, (client) => {
    const upstream = connect({ port: dovecot.port, host: 'localhost', ca: dovecot.certificate.cert });
    const end = () => [client, upstream].forEach((socket) => void socket.destroy());
    for (const socket of [client, upstream]) socket.on('error', end).on('close', end);
    // Dovecot has such a number too, under another name.
    client.pipe(eachLine((line) => line.replace('X-GM-MSGID', 'X-GUID'))).pipe(upstream);
    const answers = upstream.pipe(
      eachLine((line) => {
        if (line.includes('CAPABILITY')) return line.replace('IMAP4rev1', 'IMAP4rev1 X-GM-EXT-1');
        return line.replace(/X-GUID "?([^\s")]+)"?/, (_, guid) => `X-GM-MSGID ${gmailNumber(guid)}`);
      }),
    );
    answers.on('data', ({ length }: Buffer) => {
      sent.bytes += length;
    });
    answers.pipe(client);
  });
  return Object.assign(sent, { host: 'localhost', ...(await serveLocally(server)) });
}

function eachLine(change: (line: string) => string) {
  let rest = '';
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      const lines = (rest + chunk.toString('latin1')).split(/(?<=\n)/);
      rest = lines.at(-1)?.endsWith('\n') ? '' : (lines.pop() ?? '');
      done(null, Buffer.from(lines.map(change).join(''), 'latin1'));
    },
  });
}

const gmailNumber = (guid: string) => createHash('sha256').update(guid).digest().readBigUInt64BE() >> 1n;
