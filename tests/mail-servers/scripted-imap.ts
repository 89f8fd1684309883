import { createInterface } from 'node:readline';
import { createServer, type TLSSocket } from 'node:tls';
import { serveLocally } from '../serve-locally.ts';
import { trustedCertificate } from './certificate.ts';

/**
 * Lines to send, where "$" stands for the tag of the command. Null: never an answer. "drop": hang up. "drip": never an
 * answer, but a line every now and then.
 */
export type Answer = string | null;
export type Script = Record<string, Answer | ((command: string, tag: string) => Answer)>;

const DRIP_MS = 5;

const DEFAULTS: Script = {
  CAPABILITY: '* CAPABILITY IMAP4rev1 UIDPLUS MOVE\n$ OK',
  SELECT: '* 0 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 1] ok\n$ OK [READ-WRITE]',
  EXAMINE: '* 0 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 1] ok\n$ OK [READ-ONLY]',
  LOGOUT: '* BYE\n$ OK',
};

/**
 * An IMAP server for what a real one never does: it refuses, hangs, hangs up or leaves something out. The script
 * names commands by how they begin ("UID COPY"); the others succeed. `commands` holds all it was told.
 */
export async function startScriptedImap(script: Script) {
  const { cert, key } = await trustedCertificate();
  const commands: string[] = [];
  const answers = Object.entries({ ...DEFAULTS, ...script }).sort(([a], [b]) => b.length - a.length);

  function drip(socket: TLSSocket) {
    const timer = setInterval(() => socket.write('* OK Still here\r\n'), DRIP_MS);
    socket.once('close', () => clearInterval(timer));
  }

  const server = createServer({ cert, key }, (socket) => {
    socket.on('error', () => {});
    socket.write('* OK ready\r\n');
    createInterface(socket)
      .on('error', () => {})
      .on('line', (line) => {
        const [tag = '', ...words] = line.split(' ');
        const command = words.join(' ');
        commands.push(command);
        const [, told = '$ OK'] = answers.find(([start]) => command.startsWith(start)) ?? [];
        const answer = typeof told === 'function' ? told(command, tag) : told;
        if (answer === 'drop') socket.destroy();
        else if (answer === 'drip') drip(socket);
        else if (answer !== null) socket.write(`${answer.replaceAll('$', tag).replaceAll('\n', '\r\n')}\r\n`);
      });
  });
  return { host: 'localhost', commands, ...(await serveLocally(server)) };
}
