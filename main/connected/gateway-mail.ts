import { Readable } from 'node:stream';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { isRecord, withoutAbsent } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { repeatRead } from '../kit/waiting/repeated-reads.ts';
import type {
  ArchiveMailboxWindow,
  ListedMessages,
  MailAccess,
  OutgoingMessage,
} from '../mail/access/mail-access.ts';
import { MAX_MESSAGE_BYTES } from '../mail/access/mail-limits.ts';
import { sourcePreview } from '../mail/letter/source-preview.ts';
import { recipientLists } from '../mail/smtp/recipients.ts';
import { invalidResponse } from './cloud-mail-errors.ts';
import { checkedReply } from './gateway-replies.ts';
import type { MailboxOperations } from './mailbox-operations.ts';

type Gateway = MailboxOperations['operation'];
type GatewayMail = Partial<MailAccess>;

/** Operations whose arguments are sent unchanged. */
const FORWARDED = [
  'getInboxUnreadCount',
  'readMessage',
  'readAttachment',
  'updateFlags',
  'listThread',
  'inboxNotificationPage',
] as const;

/** Messages per page of a folder. */
const PAGE_SIZE = 60;

/** Read operations, which can be repeated without side effects. */
const READS = /^(?:archive|get|inbox|list|read)/;

/** Serves mailboxes that only the sync service can sign in to. The service carries out every operation. */
export function createGatewayMail(ask: Gateway): GatewayMail {
  const operation: Gateway = async (account, name, args, signal) => {
    const once = () => ask(account, name, args, signal);
    return checkedReply(account, name, await (READS.test(name) ? repeatRead(once, signal) : once()));
  };
  /** `checkedReply` gives the answers of these operations the program's own form. */
  const answer = <Name extends keyof MailAccess>(
    account: MailAccount,
    name: Name,
    args: unknown[],
    signal?: AbortSignal,
  ) => operation(account, name, args, signal) as ReturnType<MailAccess[Name]>;
  const forwarded = FORWARDED.map((name) => [
    name,
    (account: MailAccount, ...args: unknown[]) => operation(account, name, travelling(args)),
  ]);

  async function download(
    account: MailAccount,
    { folder, uidValidity, uid }: Pick<MessageRef, 'folder' | 'uidValidity' | 'uid'>,
    signal?: AbortSignal,
  ): Promise<Buffer> {
    return decodeSource(await operation(account, 'archiveDownload', [folder, uidValidity, uid], signal));
  }

  const mail = {
    ...(Object.fromEntries(forwarded) as GatewayMail),
    readAttachments: (account, ref, indices, _signal) =>
      answer(account, 'readAttachments', travelling([ref, indices])),
    listFolders: (account, signal) => answer(account, 'listFolders', [], signal),
    sendMessage: async (account, message) =>
      answer(account, 'sendMessage', [
        { ...encodedLetter(message), ...recipientLists(message), displayName: account.displayName },
      ]),
    listMessages: (account, options, signal) =>
      answer(account, 'listMessages', [travellingList(options)], signal),
    listAcrossFolders(account, { positions, ...options }, signal) {
      const list = {
        ...travellingList(options),
        emailId: true,
        folderPositions: Object.fromEntries(positions),
      };
      return answer(account, 'listAcrossFolders', [list], signal);
    },

    async withArchiveMailbox(account, path, consume, signal) {
      const ask = (name: string, ...args: unknown[]) => operation(account, name, [path, ...args], signal);
      const { uidValidity, headUid } = (await ask('archiveSnapshot')) as Pick<
        ArchiveMailboxWindow,
        'uidValidity' | 'headUid'
      >;
      return consume({
        uidValidity,
        headUid,
        async bounds() {
          const { first, last } = (await ask('archiveBounds', uidValidity)) as {
            first: number;
            last: number;
          };
          return first > headUid ? { first: 0, last: 0 } : { first, last: Math.min(last, headUid) };
        },
        list: (first, last) =>
          ask('archiveList', uidValidity, first, last) as ReturnType<ArchiveMailboxWindow['list']>,
        listFlags: (first, last) =>
          ask('archiveFlags', uidValidity, first, last) as ReturnType<ArchiveMailboxWindow['listFlags']>,
        async nearestUid(first, last, older) {
          const uid = (await ask('archiveNearest', uidValidity, first, last, older)) as number;
          // With a UID outside the range, the archive would never reach the end of the folder.
          if (uid !== 0 && (uid < first || uid > last)) throw invalidResponse();
          return uid;
        },
        async download(uid, accept, { summary } = {}) {
          const source = await download(account, { folder: path, uidValidity, uid }, signal);
          // The service's archive lists have no previews, so the preview is made from the source.
          if (summary?.preview === '') summary.preview = await sourcePreview(source);
          return accept(Readable.from([source]), source.length);
        },
      });
    },

    async withRawMessages(account, messages, consume) {
      for (const message of messages) {
        const source = await download(account, message);
        await consume(Readable.from([source]), source.length, message);
      }
    },
  } satisfies GatewayMail;
  return mail;
}

/** The letter in the service's format. The service adds its own Message-ID. */
function encodedLetter({ attachments, onceAs, isUnattended, ...message }: OutgoingMessage): object {
  if (!attachments) return message;
  return {
    ...message,
    attachments: attachments.map(({ content, ...file }) => ({
      ...file,
      contentBase64: content.toString('base64'),
    })),
  };
}

/** The arguments without trailing ones that mean nothing to the service. */
function travelling(args: readonly unknown[]): unknown[] {
  const last = args.findLastIndex((arg) => arg !== undefined && !(arg instanceof AbortSignal));
  return args.slice(0, last + 1).map(inServiceWords);
}

/** Signals and functions are left out. JSON would turn signals into empty objects. */
function inServiceWords(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(
    ([, member]) => typeof member !== 'function' && !(member instanceof AbortSignal),
  );
  return Object.fromEntries(members);
}

/** The list options in the service's format, which needs every option, including the defaults. */
function travellingList({ search = {}, ...options }: ListedMessages & { folder?: string }): object {
  const { query = '', unreadOnly = false, starredOnly = false, exactSender, ...filters } = search;
  const { from = '', attachmentsOnly = false, ...days } = filters;
  return {
    folder: 'INBOX',
    limit: PAGE_SIZE,
    exactFolder: false,
    groupByFolder: false,
    inboxStatus: false,
    headersOnly: false,
    // This program has already decided whether a cached list is enough.
    cacheOnly: false,
    preferLive: true,
    ...withoutAbsent(options),
    stable: true,
    query,
    unreadOnly,
    starredOnly,
    ...(exactSender && { exactSender }),
    ...(Object.keys(filters).length > 0 && { filters: { from, attachmentsOnly, ...days } }),
  };
}

function decodeSource(result: unknown): Buffer {
  const { size, base64 } = isRecord(result) ? result : {};
  const isFit =
    Number.isSafeInteger(size) &&
    Number(size) >= 0 &&
    Number(size) <= MAX_MESSAGE_BYTES &&
    typeof base64 === 'string' &&
    base64.length === 4 * Math.ceil(Number(size) / 3);
  const source = isFit ? Buffer.from(base64, 'base64') : undefined;
  if (source?.length !== size || !source) {
    throw new UserError('Velmora Sync вернул неполное письмо.', { code: 'ARCHIVE_INCOMPLETE' });
  }
  return source;
}
