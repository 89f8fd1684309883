import { app } from 'electron';

/** With these, another program could look into the window or read along in its connections, and none would need a password. */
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
 * The browser acts on its command line only after the program's first file. Node's own switches for debugging are
 * switched off in the packed program's file.
 */
export function refuseSwitches(): void {
  for (const name of REFUSED) app.commandLine.removeSwitch(name);
}
