import { setTimeout as delay } from 'node:timers/promises';
import { createGmailArchiveSync } from '../../main/archive/gmail/gmail-archive-sync.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import type { Measurement } from './measurement.ts';

const MESSAGES = 1_000;

/** Counts the requests to Gmail, which limits them per person, whatever the speed of the connection. */
export async function gmailRequests(): Promise<Measurement[]> {
  const { google, mailbox, account, mail, archiveSource } = openGmail({ unitsPerMinute: Infinity });
  mailbox.fill(Array.from({ length: MESSAGES }, () => ({ source: plainLetter() })));
  const counted = async (work: () => Promise<unknown>) => {
    google.countRequests();
    await work();
    return Object.values(google.countRequests()).reduce((sum, count) => sum + count, 0);
  };

  let gmailHistoryId: string | null = null;
  const list = async () => {
    const options = { folder: 'INBOX', inboxStatus: true, gmailHistoryId };
    const page = await mail.listMessages(account, options);
    gmailHistoryId = page.gmailHistoryId ?? null;
  };
  const firstPage = await counted(list);
  const refresh = await counted(list);

  await using stored = await openTestArchive({ orderByDate: true });
  const sync = createGmailArchiveSync({
    archive: stored.archive,
    mail: archiveSource,
    describeError: String,
    loadAccounts: async () => [account],
    unitsPerMinute: Infinity,
  });
  const isWhole = async () => {
    const checkpoint = await stored.archive.getSyncCheckpoint(account.id);
    return Object(checkpoint).phase === 'history';
  };
  const compare = async () => {
    while (await isWhole()) await delay(20);
    while (!(await isWhole())) await delay(20);
  };
  const archive = await counted(async () => {
    sync.start();
    await compare();
  });
  const comparison = await counted(async () => {
    sync.wake(account.id, undefined, { retryFailures: true });
    await compare();
  });
  await sync.stop();
  const unit = 'requests';
  return [
    { name: 'Gmail: first page of the inbox, 20 messages', value: firstPage, unit, goal: 23 },
    { name: 'Gmail: refresh of the inbox with nothing new', value: refresh, unit, goal: 1 },
    // One request for a message's metadata and one for the message itself.
    { name: `Gmail: ${MESSAGES} archived messages`, value: archive, unit, yardstick: 2 * MESSAGES },
    {
      name: `Gmail: ${MESSAGES} archived messages compared anew`,
      value: comparison,
      unit,
      yardstick: MESSAGES,
    },
  ];
}
