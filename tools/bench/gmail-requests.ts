import { openGmail } from '../../tests/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import type { Measurement } from './bench.ts';

const MESSAGES = 1_000;
const PAGE = 100;

/** What Gmail is asked for. It limits how much each person may ask, whatever the speed of the line. */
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
    const options = { folder: 'INBOX', stable: true, inboxStatus: true, gmailHistoryId };
    const page = await mail.listMessages(account, options);
    gmailHistoryId = page.gmailHistoryId ?? null;
  };
  const firstPage = await counted(list);
  const refresh = await counted(list);
  const archive = await counted(async () => {
    const { labels } = await archiveSource.archiveCatalog(account);
    for (const folder of labels) {
      let pageToken: string | null = null;
      do {
        const page = await archiveSource.archivePage(account, { folder, pageToken, limit: PAGE });
        for (const message of page.messages) await archiveSource.archiveRaw(account, message);
        pageToken = page.nextPageToken;
      } while (pageToken);
    }
  });
  const unit = 'requests';
  return [
    { name: 'Gmail: first page of the inbox, 20 messages', value: firstPage, unit, goal: 23 },
    { name: 'Gmail: refresh of the inbox with nothing new', value: refresh, unit, goal: 1 },
    // One for what is said about a message, one for the message itself.
    { name: `Gmail: ${MESSAGES} archived messages`, value: archive, unit, yardstick: 2 * MESSAGES },
  ];
}
