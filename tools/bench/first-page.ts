import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { connect } from 'node:tls';
import { PREVIEW_BYTES } from '../../main/mail/access/mail-limits.ts';
import { SUMMARY_ITEMS } from '../../main/mail/list/message-summary.ts';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { type Dovecot, type MailUser, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../tests/test-account.ts';
import { duration } from './duration.ts';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';

const MESSAGES = 20_000;
/** Many runs, because the server scans its whole folder in each and takes between 30 and 60 ms for that. */
const RUNS = 45;
const SETTLING_MS = 20;
const user = { email: 'anna@velmora.test', password: 'secret' };

/** Measures the first page of a huge folder, compared with the same IMAP commands sent by a bare script. */
export async function firstPage(): Promise<Measurement> {
  await using server = await startDovecot({ users: [user] });
  await server.addMessages(
    user.email,
    'Big',
    Array.from({ length: MESSAGES }, (_, index) => letter(index)),
  );
  const account = testAccount(user, server);
  // A new service for each run, because it remembers most of a folder that it has listed.
  const list = () => createMailService().listMessages(account, { folder: 'Big' });
  const bare = () => bareCommands(server, user);

  // The first runs build the server's index and compile the code of both sides.
  for (const warmUp of [list, bare, list, bare]) await warmUp();
  const program = { run: list, times: [] as number[] };
  const script = { run: bare, times: [] as number[] };
  for (let run = 0; run < RUNS; run += 1) {
    for (const { run: measured, times } of run % 2 === 0 ? [program, script] : [script, program]) {
      // Waits until the program has closed the folder and the server has finished, so that the next run isn't slowed.
      await pause(SETTLING_MS);
      times.push(await duration(measured));
    }
  }
  const name = `first page of a folder with ${MESSAGES} messages`;
  const yardstick = median(script.times);
  return { name, value: median(program.times), yardstick, goal: 1.1 * yardstick };
}

async function bareCommands({ host, port }: Dovecot, { email, password }: MailUser): Promise<void> {
  const newest = `${MESSAGES - 59}:${MESSAGES}`;
  const { fields, maxLength } = SUMMARY_ITEMS.headers;
  const commands = [
    `AUTHENTICATE PLAIN ${Buffer.from(`\0${email}\0${password}`).toString('base64')}`,
    'ID ("name" "script")',
    'ENABLE CONDSTORE',
    'SELECT Big',
    `FETCH ${MESSAGES - 60}:${MESSAGES} (UID FLAGS BODYSTRUCTURE INTERNALDATE RFC822.SIZE BODY.PEEK[HEADER.FIELDS (${fields.join(' ')})]<0.${maxLength}>)`,
    `UID FETCH ${newest} (UID BODY.PEEK[1]<0.${PREVIEW_BYTES}>)`,
  ];
  const socket = connect({ host, port });
  await once(socket, 'data');
  for (const [index, command] of commands.entries()) {
    socket.write(`a${index} ${command}\r\n`);
    let end = '';
    while (!end.includes(`a${index} OK`)) {
      const [chunk] = (await once(socket, 'data')) as [Buffer];
      end = end.slice(-100) + chunk.toString('latin1');
    }
  }
  socket.destroy();
}

function letter(index: number): { source: string } {
  const head = `From: Борис <b${index}@velmora.test>\r\nTo: ${user.email}\r\nSubject: Letter ${index}\r\nMessage-ID: <${index}@x>`;
  return {
    source: `${head}\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${'Добрый день! '.repeat(80)}\r\n`,
  };
}
