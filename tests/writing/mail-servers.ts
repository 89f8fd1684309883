/*
 * Plays the SMTP and IMAP servers in memory. `composeMail` writes a letter as JSON instead of a
 * real mail message; `sendMail` parses it for `receive`, and `append` takes the Message-ID from
 * it, so all three must agree on its fields. Each caller of `reachedThrough` brings its own
 * `outside`, which can cut off its requests, while the Sent folders and the mood are shared by all
 * callers.
 */
import { buffer, text } from 'node:stream/consumers';
import type { ImapClient } from '../../main/mail/imap/imap-client.ts';
import type { MailServiceContext } from '../../main/mail/service/mail-service-context.ts';
import type { SmtpTransport } from '../../main/mail/smtp/smtp-transport.ts';
import { networkFailure } from '../stand-ins/plays.ts';

/** The server's reaction to the next letter. */
export const MOODS = [
  'takes it',
  'refuses',
  'refuses for now',
  'is not there',
  'takes it in silence',
  'loses it',
] as const;
export type Mood = (typeof MOODS)[number];
export type ArrivedLetter = {
  text: string;
  from: string;
  files: { filename: string; content: string }[];
  /** If false, the program got no answer and doesn't store a copy of the sent letter. */
  isAnswered: boolean;
};

const SENT_FOLDER = {
  path: 'Sent',
  name: 'Sent',
  parentPath: '',
  delimiter: '/',
  flags: new Set<string>(),
  specialUse: '\\Sent',
  specialUseSource: 'extension',
} as const;

/** All mail servers, limited to sending letters and storing copies of them. */
export function createMailServers(receive: (letter: ArrivedLetter) => void) {
  /** The Message-IDs in the Sent folder of each address. */
  const sent = new Map<string, string[]>();
  // The new list is stored before it is returned, so all clients of an address add to and search
  // the same array.
  const sentOf = (address: string) => {
    const ids = sent.get(address) ?? [];
    sent.set(address, ids);
    return ids;
  };

  const servers = {
    mood: 'takes it' as Mood,

    /** Returns what a mail service needs to reach these servers through `outside`. */
    reachedThrough(
      outside: <Result>(work: () => Promise<Result>) => Promise<Result>,
    ): Pick<MailServiceContext, 'createImap' | 'createTransport' | 'composeMail'> {
      return {
        createImap: ({ auth }) => {
          const ids = sentOf(auth.user);
          const folder = () => ({ path: SENT_FOLDER.path, exists: ids.length, uidValidity: '1' });
          const client: Partial<ImapClient> = {
            isOpen: true,
            connect: () => outside(async () => {}),
            logout: async () => {},
            close: () => {},
            leaveFolder: async () => true,
            answers: async () => true,
            listFolders: async () => [SENT_FOLDER],
            openMailbox: () => outside(async () => folder()),
            // IMAP counts messages from 1: with two IDs in the folder, a match on the second gives
            // [2], and no match gives an empty list.
            search: ({ header }) =>
              outside(async () =>
                ids.flatMap((id, index) => (id === header?.['message-id'] ? index + 1 : [])),
              ),
            append: (_, source) =>
              outside(async () => void ids.push(JSON.parse(Buffer.from(source).toString()).messageId)),
          };
          return client as ImapClient;
        },

        createTransport({ auth }) {
          let prepare: Parameters<SmtpTransport['use']>[1] = (_, done) => done();
          return {
            use: (_, change) => {
              prepare = change;
            },
            verify: async () => true,
            close: () => {},
            sendMail: ({ raw, envelope }) =>
              outside(async () => {
                const { mood } = servers;
                // Reset before anything can throw, so a mood affects one attempt and the next one
                // succeeds.
                servers.mood = 'takes it';
                if (mood === 'is not there') throw networkFailure('ECONNREFUSED').cause;
                if (mood === 'refuses' || mood === 'refuses for now') {
                  // In SMTP, 550 is a lasting refusal and 450 a temporary one.
                  const refusal = { command: 'RCPT TO', responseCode: mood === 'refuses' ? 550 : 450 };
                  throw Object.assign(new Error('No such user'), refusal);
                }
                const message = { createReadStream: () => raw as never };
                // The hook set by `use` may replace `createReadStream`, so the letter must not be
                // read until it has called `done`.
                await new Promise<void>((done) => prepare({ message }, done));
                const source = JSON.parse((await buffer(message.createReadStream())).toString());
                // "takes it in silence" and "loses it" end in the same timeout, so the sender
                // can't tell them apart; only the first delivers the letter.
                if (mood !== 'loses it')
                  receive({ ...source, from: auth?.user, isAnswered: mood === 'takes it' });
                if (mood !== 'takes it') throw Object.assign(new Error('Timeout'), { code: 'ETIMEDOUT' });
                return { accepted: envelope?.to, rejected: [] } as never;
              }),
          };
        },

        async composeMail({ messageId, text: written, attachments = [] }) {
          const files = attachments.map(async ({ filename, content }) => {
            return { filename, content: await text(content as never) };
          });
          // `Promise.all` keeps the order of the attachments, which the person compares with the
          // order in the draft.
          return Buffer.from(JSON.stringify({ messageId, text: written, files: await Promise.all(files) }));
        },
      };
    },
  };
  return servers;
}
export type MailServers = ReturnType<typeof createMailServers>;
