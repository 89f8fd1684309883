import type { ImapResponse } from 'imapflow';
import type { FetchItems, ImapClient, ImapFolder, OpenMailbox } from './imap-client.ts';
import { connectionLost } from './imap-failure.ts';
import { fetchOnce } from './imap-fetch.ts';
import { incompleteAnswer, search } from './imap-search.ts';
import { encodePath } from './library/imap-library.ts';
import { type ImapSession, messageSet, textOf } from './library/imap-session.ts';

/**
 * Creates a view of a connection with its own open folder, so that several folders can be read with pipelined commands,
 * which saves time when latency is high. The folder is selected again if another view has used the connection meanwhile. A
 * view is read-only and closes at the first irregularity; the connection itself then handles the failure.
 */
export function folderView(client: ImapClient, session: ImapSession, listed?: ImapFolder): ImapClient {
  let mailbox: OpenMailbox | undefined;
  let isOpen = true;

  async function inFolder<Answer>(ask: (path: string) => Promise<Answer>, path = mailbox?.path) {
    try {
      if (!isOpen || path === undefined) throw connectionLost();
      if (session.examined?.path !== path) session.examined = { path, mailbox: examine(session, path) };
      const [opened, answer] = await Promise.all([session.examined.mailbox, ask(path)]);
      if (mailbox && mailbox.uidValidity !== opened.uidValidity) throw connectionLost();
      mailbox ??= opened;
      return answer;
    } catch (error) {
      isOpen = false;
      throw error;
    }
  }

  async function fetch(command: 'FETCH' | 'UID FETCH', range: string, count: number, items: FetchItems) {
    const rows = await inFolder((path) => fetchOnce(session, path, command, range, items));
    // A missing message may need a second request, which only the connection itself sends. A sequence number without
    // a message means that the folder has changed.
    const mayLack = command === 'UID FETCH' && !items.headers;
    if (mayLack || rows.length === count) return rows;
    isOpen = false;
    return incompleteAnswer();
  }

  const view: Partial<ImapClient> = {
    async openMailbox(path) {
      mailbox = undefined;
      if (listed?.version && listed.path === path) {
        // The folder list already contains all that opening the folder would return.
        const { headUid, modseq: highestModseq, ...version } = listed.version;
        mailbox = { path, ...version, uidNext: headUid + 1, highestModseq };
        return mailbox;
      }
      await inFolder(async () => {}, path);
      return mailbox ?? Promise.reject(connectionLost());
    },
    search: (criteria) => inFolder(async () => (await search(session, criteria)) ?? incompleteAnswer()),
    async searchIn(path, criteria) {
      mailbox = undefined;
      return inFolder(async () => (await search(session, criteria)) ?? incompleteAnswer(), path);
    },
    fetch(uids, items) {
      if (typeof uids === 'string') throw new TypeError('A view fetches single messages');
      return fetch('UID FETCH', messageSet(uids).value, uids.length, items);
    },
    fetchBySequence(range, items) {
      const [first = 0, last = first] = range.split(':').map(Number);
      return fetch('FETCH', range, last - first + 1, items);
    },
  };
  return Object.create(client, {
    ...Object.getOwnPropertyDescriptors(view),
    mailbox: { get: () => mailbox },
    isOpen: { get: () => isOpen && session.usable },
  });
}

/** Opens a folder for reading without the library noticing. */
async function examine(session: ImapSession, path: string): Promise<OpenMailbox> {
  const reported: Record<string, string> = {};
  await session.execute('EXAMINE', [encodePath(session, path)], {
    EXISTS: async ({ command }: ImapResponse) => {
      reported.EXISTS = command ?? '';
    },
    OK: async ({ attributes }: ImapResponse) => {
      const [name, value] = attributes?.[0]?.section ?? [];
      const number = textOf(value) ?? '';
      if (name && /^\d{1,20}$/.test(number)) reported[String(textOf(name)).toUpperCase()] = number;
    },
  });
  // If a server processes several commands at once, this line may have arrived with another answer.
  if (reported.EXISTS === undefined) return incompleteAnswer();
  const { UIDNEXT: uidNext, UIDVALIDITY: uidValidity = '', HIGHESTMODSEQ: highestModseq } = reported;
  return {
    path,
    exists: Number(reported.EXISTS),
    uidValidity,
    ...(uidNext && { uidNext: Number(uidNext) }),
    // A folder without a change counter may report 0.
    ...(Number(highestModseq) > 0 && { highestModseq }),
  };
}
