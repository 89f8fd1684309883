import type { OpenAddress } from '../../main/shell/desktop-shell.ts';
import { endProcess } from '../../main/shell/linux/end-process.ts';
import { createLinuxShell } from '../../main/shell/linux/linux-shell.ts';
import { runProgram } from '../../main/start-up.ts';
import { askGoogleAt, connectHere, findHere, isAnsweredBy } from '../../tests/stand-ins/program-access.ts';
import { MAIL_DOMAIN } from './mail-names.ts';
import type { StandIns } from './window-access.ts';

/**
 * Runs the program and prints the address at which its window can be debugged. The program uses the given stand-ins
 * for the sync service, Google and Outlook. Their sign-in pages are not opened in a browser; consent is assumed.
 */
const standIns: Partial<StandIns> = JSON.parse(process.argv[2] ?? '{}');
const { sync: syncOrigin, google: googleOrigin, outlook } = standIns;
if (googleOrigin) askGoogleAt(googleOrigin);
findHere(MAIL_DOMAIN);
if (outlook) connectHere(outlook);
const shell = createLinuxShell({ onDevToolsAddress: (address) => console.log(address) });

const openAddress: OpenAddress = async (address, options) => {
  const origins = [syncOrigin, googleOrigin].filter((origin) => origin !== undefined);
  if (!(await isAnsweredBy(origins, address))) await shell.openAddress(address, options);
};
endProcess(await runProgram({ shell: { ...shell, openAddress }, env: process.env, syncOrigin }));
