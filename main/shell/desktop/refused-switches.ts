import { app } from 'electron';

/** With these switches, another program could inspect the window or read its connections without any password. */
const REFUSED = [
  'remote-debugging-port',
  'remote-debugging-pipe',
  'remote-allow-origins',
  'disable-web-security',
  'load-extension',
  'renderer-cmd-prefix',
  'utility-cmd-prefix',
  'ignore-certificate-errors',
  'ignore-certificate-errors-spki-list',
  'host-rules',
  'host-resolver-rules',
  'ssl-key-log-file',
  'log-net-log',
];

/**
 * The browser reads its command line only after the program's first file has run. Node's debugging switches are
 * disabled when the program is packaged.
 */
export function refuseSwitches(): void {
  for (const name of REFUSED) app.commandLine.removeSwitch(name);
}
