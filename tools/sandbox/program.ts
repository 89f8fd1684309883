import { createLinuxShell } from '../../main/shell/linux/linux-shell.ts';
import { runProgram } from '../../main/start-up.ts';
import { askGoogleAt, findHere, isAnsweredBy } from '../../tests/stand-ins/program-access.ts';
import { buildPageIfOlder } from '../build-page.ts';
import { MAIL_DOMAIN } from './mail-names.ts';

/**
 * The program as ever, except that it says on its output where others may look into its window, and that it uses the
 * sync service and the Google whose origins it is started with. Their sign-in pages never reach a browser: they take
 * it that the user has agreed.
 */
const [syncOrigin, googleOrigin] = process.argv.slice(2);
await buildPageIfOlder();
if (googleOrigin) askGoogleAt(googleOrigin);
findHere(MAIL_DOMAIN);
const shell = createLinuxShell({ onDevToolsAddress: (address) => console.log(address) });

async function openAddress(address: string) {
  const standIns = [syncOrigin, googleOrigin].filter((origin) => origin !== undefined);
  if (!(await isAnsweredBy(standIns, address))) await shell.openAddress(address);
}
process.exit(await runProgram({ shell: { ...shell, openAddress }, env: process.env, syncOrigin }));
