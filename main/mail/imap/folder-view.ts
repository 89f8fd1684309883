import type { ImapResponse } from 'imapflow';
import type { ImapClient, ImapFolder, OpenMailbox } from './imap-client.ts';
import { connectionLost } from './imap-failure.ts';
import { type FetchItems, fetchOnce } from './imap-fetch.ts';
import { incompleteAnswer, search } from './imap-search.ts';
import { type Ask, fetchJoined } from './joined-headers.ts';
import { encodePath } from './library/imap-library.ts';
import { type ImapSession, messageSet, textOf } from './library/imap-session.ts';

/**
 * Another view of a connection, with a folder of its own. Each question names its folder again where another view has
 * asked meanwhile. So the server has the next question before it has answered the last one, which counts on a slow line.
 * A view only reads, and closes at the first thing that isn't as it should be: the connection itself knows what to do then.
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
    const ask: Ask = (...question) => inFolder((path) => fetchOnce(session, path, ...question));
    const rows = await fetchJoined(ask, command, range, items);
    // It may be one that only a second question brings. A number has none only where the folder has changed meanwhile.
    const mayLack = command === 'UID FETCH' && !items.headers;
    if (mayLack || rows.length === count) return rows;
    isOpen = false;
    return incompleteAnswer();
  }

  const view: Partial<ImapClient> = {
    async openMailbox(path) {
      mailbox = undefined;
      if (listed?.version && listed.path === path) {
        // The list has told all that opening it would.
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

/** Opens a folder for reading, unknown to the library. */
async function examine(session: ImapSession, path: string): Promise<OpenMailbox> {
  const told: Record<string, string> = {};
  await session.execute('EXAMINE', [encodePath(session, path)], {
    EXISTS: async ({ command }: ImapResponse) => {
      told.EXISTS = command ?? '';
    },
    OK: async ({ attributes }: ImapResponse) => {
      const [name, value] = attributes?.[0]?.section ?? [];
      const number = textOf(value) ?? '';
      if (name && /^\d{1,20}$/.test(number)) told[String(textOf(name)).toUpperCase()] = number;
    },
  });
  // A server that answers several questions at the same time may have told it among other answers.
  if (told.EXISTS === undefined) return incompleteAnswer();
  const { UIDNEXT: uidNext, UIDVALIDITY: uidValidity = '', HIGHESTMODSEQ: highestModseq } = told;
  return {
    path,
    exists: Number(told.EXISTS),
    uidValidity,
    ...(uidNext && { uidNext: Number(uidNext) }),
    // A folder that counts no changes may say 0.
    ...(Number(highestModseq) > 0 && { highestModseq }),
  };
}
