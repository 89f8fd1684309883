import { parseArgs } from 'node:util';
import { sampleAccounts } from '../../tests/sample-mail/mailboxes.ts';
import { type Sandbox, startSandbox } from './sandbox.ts';

const { values } = parseArgs({
  options: {
    json: { type: 'boolean', default: false },
    'no-account': { type: 'boolean', default: false },
    messages: { type: 'string', default: '1000' },
  },
});

let sandbox: Sandbox | undefined;
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
  // Before it is ready, the end of this process takes everything down.
  process.on(signal, () => (sandbox ? sandbox.close() : process.exit(1)));
}
if (!values.json) console.log('Готовим песочницу: почтовые серверы, письма и окно…');
sandbox = await startSandbox({ account: !values['no-account'], messages: Number(values.messages) });
console.log(values.json ? JSON.stringify(facts(sandbox)) : welcome(sandbox));
const [exitCode] = await sandbox.ended;
await sandbox.close();
process.stderr.write(sandbox.programErrors());
process.exit(exitCode);

function facts({ browser, profile, imap, smtp }: Sandbox) {
  const accounts = sampleAccounts.map(({ email, password }) => ({ email, username: email, password }));
  const { host, port: imapPort } = imap;
  const { port: smtpPort, secure: smtpSecure } = smtp;
  return { browser, profile, mail: { host, imapPort, smtpPort, smtpSecure, accounts } };
}

function welcome({ browser, env, imap, smtp }: Sandbox): string {
  const { DISPLAY }: NodeJS.ProcessEnv = env;
  const hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  return [
    'Velmora Mail работает в песочнице: своя почта, свой профиль, ваших ящиков она не видит.',
    ...sampleAccounts.map(({ email, password }) => `  ${email}, пароль ${password}`),
    `Серверы: IMAP ${imap.host}:${imap.port}, SMTP ${smtp.host}:${smtp.port}`,
    `Заглянуть в окно из другой программы: ${browser}`,
    ...(hasScreen ? [] : [`Экрана здесь нет, поэтому окно открыто на невидимом: DISPLAY=${DISPLAY}`]),
    'Закройте окно или нажмите Ctrl+C, и от песочницы ничего не останется.',
  ].join('\n');
}
