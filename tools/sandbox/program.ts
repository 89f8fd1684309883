import { createLinuxShell } from '../../main/shell/linux/linux-shell.ts';
import { runProgram } from '../../main/start-up.ts';
import { BROWSER_PATH } from '../../tests/sync-service/sync-server.ts';
import { buildPageIfOlder } from '../build-page.ts';

/**
 * The program as ever, except that it says on its output where others may look into its window, and that it uses the
 * sync service whose origin it is started with. Sign-in pages of that service never reach a browser: the service
 * takes it that the user has agreed.
 */
const [syncOrigin] = process.argv.slice(2);
await buildPageIfOlder();
const shell = createLinuxShell({ onDevToolsAddress: (address) => console.log(address) });

async function openAddress(address: string) {
  const agreed = syncOrigin && (await fetch(syncOrigin + BROWSER_PATH, { method: 'POST', body: address })).ok;
  if (!agreed) await shell.openAddress(address);
}
process.exit(await runProgram({ shell: { ...shell, openAddress }, env: process.env, syncOrigin }));
