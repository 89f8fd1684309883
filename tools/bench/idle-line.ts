import { setTimeout as delay } from 'node:timers/promises';
import { anna } from '../../tests/sample-mail/people.ts';
import { callBridge } from '../sandbox/window-access.ts';
import { startWithLargeMailbox } from './large-mailbox.ts';
import type { Measurement } from './measurement.ts';

const MINUTES = 20;
const PER_HOUR = 60 / MINUTES;

/** Measures the traffic of a large unused mailbox in an hour, according to the server's log. */
export async function idleLine(): Promise<Measurement[]> {
  const sandbox = await startWithLargeMailbox();
  const { imap, page } = sandbox;
  // The log gives a connection's bytes only when it ends.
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
  // The restart causes one sign-in.
  const signIns = (own.match(/ Login: /g)?.length ?? 0) - 1;
  return [
    { name: 'sign-ins of an idle mailbox in an hour', value: signIns * PER_HOUR, unit: 'sign-ins', goal: 6 },
    {
      name: 'traffic of an idle mailbox in an hour',
      value: (bytes.reduce((sum, amount) => sum + amount, 0) * PER_HOUR) / 1000,
      unit: 'kB',
      // Most of it is the list of folders with their counts, requested every minute.
      goal: 700,
    },
  ];
}
