import { randomBytes } from 'node:crypto';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { longestPause } from '../../tests/longest-pause.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../tests/test-account.ts';
import type { Measurement } from './measurement.ts';

const MIB = 1024 * 1024;
const user = { email: 'anna@velmora.test', password: 'secret' };

/** Measures how long the process is blocked while letters of nearly 30 MiB are opened. */
export async function readingPause(): Promise<Measurement> {
  const sources = [withAttachment(), asText(), asHtml()].map((source) => ({ source }));
  await using server = await startDovecot({ users: [user] });
  await server.addMessages(user.email, 'INBOX', sources);
  const service = createMailService();
  const account = testAccount(user, server);
  const pauses = [];
  for (let uid = 1; uid <= sources.length; uid += 1) {
    const read = () => service.readMessage(account, { folder: 'INBOX', uid, markRead: false });
    await read();
    pauses.push(await longestPause(read));
  }
  return { name: 'longest pause while a letter of 30 MiB is read', value: Math.max(...pauses), goal: 50 };
}

function withAttachment(): string {
  const content = randomBytes(20 * MIB)
    .toString('base64')
    .replace(/.{76}/g, '$&\r\n');
  const text = '--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nДобрый день!\r\n';
  const file = `--b\r\nContent-Type: application/pdf; name=a.pdf\r\nContent-Transfer-Encoding: base64\r\n\r\n${content}\r\n--b--\r\n`;
  return `Subject: file\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n${text}${file}`;
}

function asText(): string {
  return `Subject: log\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${'Строка журнала 1234\r\n'.repeat(850_000)}`;
}

function asHtml(): string {
  const row = '<tr><td>Строка <b>таблицы</b></td></tr>\r\n';
  return `Subject: page\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<table>${row.repeat(480_000)}</table>`;
}
