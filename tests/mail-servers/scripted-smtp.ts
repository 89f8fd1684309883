import { createServer, type Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { serveLocally } from '../serve-locally.ts';
import { trustedCertificate } from './certificate.ts';

/**
 * "hang" never answers, "flood" never ends its answer, and "stop reading" answers normally but then reads nothing
 * more. A code with a text is a refusal.
 */
type Trouble = 'hang' | 'flood' | 'stop reading' | `${number} ${string}`;
/** "." is the end of the letter, "TLS" the handshake after STARTTLS was accepted. */
type Moment = 'greeting' | 'EHLO' | 'STARTTLS' | 'TLS' | 'AUTH' | 'MAIL' | 'RCPT' | 'DATA' | '.';

const ANSWERS: Partial<Record<string, string>> = {
  greeting: '220 ready',
  STARTTLS: '220 go ahead',
  AUTH: '235 welcome',
  DATA: '354 go ahead',
  QUIT: '221 bye',
};
/** The largest letter that it accepts, as most servers announce it. */
const MAX_BYTES = 25_000_000;
const ENDLESS = '250-One moment\r\n'.repeat(1_000);

/**
 * Starts an SMTP server that gets stuck or refuses at one moment of the sending. It begins without encryption and
 * offers STARTTLS.
 */
export async function startScriptedSmtp(moment: Moment, trouble: Trouble) {
  const { cert, key } = await trustedCertificate();

  function serve(socket: Socket, isSecure: boolean) {
    let received = '';
    let isLetter = false;
    socket.on('error', () => {});
    socket.on('data', (chunk) => {
      received += chunk.toString('latin1');
      while (!socket.isPaused()) {
        const end = isLetter ? '\r\n.\r\n' : '\r\n';
        const at = received.indexOf(end);
        if (at < 0) return;
        const command = isLetter ? '.' : (received.slice(0, at).split(' ', 1)[0] ?? '');
        received = received.slice(at + end.length);
        isLetter = command === 'DATA';
        answer(command);
      }
    });

    function answer(command: string) {
      if (command === moment && trouble !== 'stop reading') {
        if (trouble === 'flood') flood(socket);
        else if (trouble !== 'hang') socket.write(`${trouble}\r\n`);
        return;
      }
      const features = isSecure ? 'AUTH PLAIN' : 'STARTTLS';
      const text =
        command === 'EHLO'
          ? `250-localhost\r\n250-SIZE ${MAX_BYTES}\r\n250 ${features}`
          : (ANSWERS[command] ?? '250 ok');
      socket.write(`${text}\r\n`);
      if (command === moment) socket.pause();
      if (command !== 'STARTTLS') return;
      socket.removeAllListeners('data');
      if (moment !== 'TLS') serve(new TLSSocket(socket, { isServer: true, cert, key }), true);
    }
    if (!isSecure) answer('greeting');
  }

  const server = createServer((socket) => serve(socket, false));
  return { host: 'localhost', secure: false, ...(await serveLocally(server)) };
}

function flood(socket: Socket) {
  const timer = setInterval(() => socket.write(ENDLESS), 1);
  socket.once('close', () => clearInterval(timer));
}
