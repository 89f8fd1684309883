import { setTimeout as delay } from 'node:timers/promises';
import { notices } from '../../tests/sample-mail/notices.ts';
import { anna } from '../../tests/sample-mail/people.ts';
import { type Sandbox, startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';
import type { Measurement } from './measurements.ts';

const MINUTES = 20;
const PER_HOUR = 60 / MINUTES;
const MAILBOXES = 2;
/** Beside those of the sample mail. */
const FOLDERS = 40;
const MESSAGES = 60_000;

/** What a large mailbox that nobody uses asks of its server in an hour, by the log of the server. */
export async function idleLine(): Promise<Measurement[]> {
  const messages = Math.round(MESSAGES / (FOLDERS + 1));
  const sandbox = await startSandbox({ hidden: true, messages });
  const { imap, page } = sandbox;
  for (let number = 1; number <= FOLDERS; number += 1) {
    await imap.addMessages(anna.address, `Папка ${number}`, notices(messages, new Date()));
  }
  // Dovecot shows a connection no folder that was made behind its back.
  await imap.stop();
  await imap.start();
  while ((await foldersOf(sandbox)) < FOLDERS) await delay(1_000);
  while (await isLoading(sandbox)) await delay(1_000);
  // The log counts the bytes of a connection when it ends.
  await imap.stop();
  const { length } = await imap.log();
  await imap.start();
  await delay(MINUTES * 60_000);
  const { accounts } = await callBridge(page, 'getState');
  for (const { id } of accounts) await callBridge(page, 'removeAccount', id);
  await delay(1_000);
  const log = (await imap.log()).slice(length).split('\n');
  await sandbox.close();

  const own = log.filter((line) => line.includes(anna.address)).join('\n');
  const bytes = [...own.matchAll(/ in=(\d+) out=(\d+)/g)].map(([, sent, got]) => Number(sent) + Number(got));
  // It has to sign in anew after the restart.
  const signIns = (own.match(/ Login: /g)?.length ?? 0) - 1;
  return [
    { name: 'sign-ins of an idle mailbox in an hour', value: signIns * PER_HOUR, unit: 'sign-ins', goal: 6 },
    {
      name: 'traffic of an idle mailbox in an hour',
      value: (bytes.reduce((sum, amount) => sum + amount, 0) * PER_HOUR) / 1000,
      unit: 'kB',
      // Most of it is the list of folders, which is asked for with its counts each minute.
      goal: 700,
    },
  ];
}

async function isLoading({ page }: Sandbox): Promise<boolean> {
  const { accounts } = await callBridge(page, 'getMailArchiveStatus');
  return (
    accounts.length < MAILBOXES ||
    accounts.some(({ folders, completedFolders }) => folders === 0 || completedFolders < folders)
  );
}

async function foldersOf({ page }: Sandbox): Promise<number> {
  const { accounts } = await callBridge(page, 'getMailArchiveStatus');
  return Math.max(...accounts.map(({ folders }) => folders));
}
