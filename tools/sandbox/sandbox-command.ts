import { parseArgs } from 'node:util';
import { sampleAccounts } from '../../tests/sample-mail/mailboxes.ts';
import { type Sandbox, startSandbox } from './sandbox.ts';
import { syncAccount } from './sync-account.ts';

const { values } = parseArgs({
  options: {
    json: { type: 'boolean', default: false },
    'no-account': { type: 'boolean', default: false },
    messages: { type: 'string', default: '1000' },
    devices: { type: 'string', default: '1' },
  },
});

let sandbox: Sandbox | undefined;
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
  // Until the sandbox is ready, ending this process ends everything that it has started.
  process.on(signal, () => (sandbox ? sandbox.close() : process.exit(1)));
}
if (!values.json) console.log('Готовим песочницу: почтовые серверы, письма и окно…');
sandbox = await startSandbox({
  account: !values['no-account'],
  messages: Number(values.messages),
  devices: Number(values.devices),
});
console.log(values.json ? JSON.stringify(facts(sandbox)) : welcome(sandbox));
const exitCodes = await sandbox.ended;
await sandbox.close();
process.stderr.write(sandbox.programErrors());
process.exit(Math.max(...exitCodes));

function facts({ browser, profile, devices, imap, smtp }: Sandbox) {
  const accounts = sampleAccounts.map(({ email, password }) => ({ email, username: email, password }));
  const { host, port: imapPort } = imap;
  const { port: smtpPort, secure: smtpSecure } = smtp;
  return {
    browser,
    profile,
    mail: { host, imapPort, smtpPort, smtpSecure, accounts },
    sync: syncAccount,
    ...(devices.length > 1 && {
      devices: devices.map((device) => ({ browser: device.browser, profile: device.profile })),
    }),
  };
}

function welcome({ devices, env, imap, smtp }: Sandbox): string {
  const { DISPLAY }: NodeJS.ProcessEnv = env;
  const hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  return [
    'Velmora Mail работает в песочнице: своя почта, свой профиль, ваших ящиков она не видит.',
    ...sampleAccounts.map(({ email, password }) => `  ${email}, пароль ${password}`),
    `Серверы: IMAP ${imap.host}:${imap.port}, SMTP ${smtp.host}:${smtp.port}`,
    `Синхронизация: ${syncAccount.email}, пароль ${syncAccount.password}`,
    ...devices.map(({ browser }) => `Заглянуть в окно из другой программы: ${browser}`),
    ...(hasScreen ? [] : [`Экрана здесь нет, поэтому окно открыто на невидимом: DISPLAY=${DISPLAY}`]),
    'Закройте окно или нажмите Ctrl+C, и от песочницы ничего не останется.',
  ].join('\n');
}
