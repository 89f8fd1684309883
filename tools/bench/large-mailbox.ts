import { setTimeout as delay } from 'node:timers/promises';
import { isWholeCopy } from '../../tests/archive/whole-copy.ts';
import { notices } from '../../tests/sample-mail/notices.ts';
import { anna } from '../../tests/sample-mail/people.ts';
import { type Sandbox, startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';

const MAILBOXES = 2;
/** In addition to the folders of the sample mail. */
export const FOLDERS = 40;
const MESSAGES = 60_000;

export const folderName = (number: number) => `Папка ${number}`;

/** Starts the whole program with the mail of many years, all stored on this computer. */
export async function startWithLargeMailbox(): Promise<Sandbox> {
  const messages = Math.round(MESSAGES / (FOLDERS + 1));
  const sandbox = await startSandbox({ hidden: true, messages });
  const { imap } = sandbox;
  for (let number = 1; number <= FOLDERS; number += 1) {
    await imap.addMessages(anna.address, folderName(number), notices(messages, new Date()));
  }
  // Dovecot doesn't show folders to open connections if they were created directly on the disk.
  await imap.stop();
  await imap.start();
  while (!(await isWhole(sandbox))) await delay(1_000);
  return sandbox;
}

async function isWhole({ page }: Sandbox): Promise<boolean> {
  const { accounts } = await callBridge(page, 'getMailArchiveStatus');
  const isKnown = accounts.length === MAILBOXES && accounts.some(({ folders }) => folders >= FOLDERS);
  return isKnown && accounts.every(isWholeCopy);
}
