import { createInterface } from 'node:readline';
import { createServer, type TLSSocket } from 'node:tls';
import { serveLocally } from '../serve-locally.ts';
import { trustedCertificate } from './certificate.ts';

/**
 * The lines to send, where "$" stands for the command's tag. Null never answers, "drop" closes the connection, and
 * "drip" never answers but sends a line from time to time.
 */
export type Answer = string | null;
export type Script = Record<string, Answer | ((command: string, tag: string) => Answer)>;

const DRIP_MS = 5;

const DEFAULTS: Script = {
  CAPABILITY: '* CAPABILITY IMAP4rev1 UIDPLUS MOVE\n$ OK',
  SELECT: '* 0 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 1] ok\n$ OK [READ-WRITE]',
  EXAMINE: '* 0 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 1] ok\n$ OK [READ-ONLY]',
  LOGOUT: '* BYE\n$ OK',
  // As Outlook does with every search that isn't in plain English.
  'UID SEARCH CHARSET': '$ NO [BADCHARSET (US-ASCII)] The specified charset is not supported.',
};

/**
 * Starts an IMAP server that refuses, hangs, disconnects or leaves something out, which a real one never does. The
 * script finds commands by their beginning ("UID COPY"); all others succeed. `commands` records everything received.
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
    let isReadOnly = false;
    createInterface(socket)
      .on('error', () => {})
      .on('line', (line) => {
        const [tag = '', ...words] = line.split(' ');
        const command = words.join(' ');
        commands.push(command);
        if (/^(?:SELECT|EXAMINE|CLOSE|UNSELECT)/.test(command)) isReadOnly = command.startsWith('EXAMINE');
        // Courier refuses this, and others may.
        const isForbidden = isReadOnly && command.startsWith('APPEND');
        const [, answered = '$ OK'] = answers.find(([start]) => command.startsWith(start)) ?? [];
        const told = isForbidden ? '$ NO The folder is open for reading only.' : answered;
        const answer = typeof told === 'function' ? told(command, tag) : told;
        if (answer === 'drop') socket.destroy();
        else if (answer === 'drip') drip(socket);
        else if (answer !== null) socket.write(`${answer.replaceAll('$', tag).replaceAll('\n', '\r\n')}\r\n`);
      });
  });
  return { host: 'localhost', commands, ...(await serveLocally(server)) };
}
