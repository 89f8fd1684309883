/*
 * Carries out mail operations for clients whose mailbox password only the service has. A request
 * names an operation and its arguments; the handler finds the connection and login, runs the entry
 * from `OPERATIONS` against `settings.mail` and turns failures into refusals. Most entries pass
 * their arguments straight on, listings are first checked and reshaped by `readList`, archive
 * requests are tied to a UIDVALIDITY, and `sendThrough` also files the sent copy.
 */
import { buffer } from 'node:stream/consumers';
import type {
  AcrossFoldersOptions,
  ArchiveMailboxWindow,
  ListingOptions,
  MailAccess,
  MailSearch,
  OutgoingMessage,
} from '../../main/mail/access/mail-access.ts';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import {
  isIsoTime,
  isObject,
  isRevision,
  isText,
  isTrue,
  MalformedRequest,
  oneOf,
  Refusal,
  readForm,
} from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { knownConnection, mailLogins, requireConnected } from './connections.ts';
import { requireUnusedByRules } from './mail-rules.ts';
import type { MailSettings } from './mail-settings.ts';
import { checkRecipients } from './recipients.ts';

/** Error codes of mail operations that are passed on to the client. */
const PASSED_ON = new Set([
  'VALIDATION',
  'NOT_FOUND',
  'TOO_LARGE',
  'STALE_MAILBOX',
  'FOLDER_MISSING',
  'FLAG_FAILED',
  'MOVE_FAILED',
  'MOVE_UNSUPPORTED',
  'ARCHIVE_FETCH_INCOMPLETE',
  'ARCHIVE_UIDNEXT',
  'ARCHIVE_UIDVALIDITY',
  'MAIL_SMTP_SEND',
]);

/**
 * `never[]` lets handlers with different parameters share one table. The price is that the
 * compiler does not check the client's arguments, so each handler gets them as they came.
 */
type Operation = (mail: MailAccess, account: PasswordAccount, ...args: never[]) => Promise<unknown>;

/** Passes an operation on unchanged, with this many arguments. JSON has null for a missing one. */
const same =
  (name: keyof MailAccess, count: number): Operation =>
  (mail, account, ...args) => {
    // Fewer arguments are allowed, as trailing ones may be optional; only a surplus is malformed.
    if (args.length > count) throw new MalformedRequest(`${name} takes ${count} arguments`);
    // The method is called detached from `mail`, so the methods named in the table must work
    // without `this`.
    const perform = mail[name] as (...input: unknown[]) => Promise<unknown>;
    // Default parameter values apply to `undefined` but not to null, hence the conversion.
    return perform(account, ...args.map((value) => value ?? undefined));
  };

/** Passes on a request about a folder if the client knows its present UIDVALIDITY. */
const inWindow =
  <Args extends unknown[]>(ask: (window: ArchiveMailboxWindow, ...args: Args) => Promise<unknown>) =>
  (mail: MailAccess, account: PasswordAccount, path: string, uidValidity: string, ...args: Args) =>
    mail.withArchiveMailbox(account, path, (window) => {
      // The check needs the opened mailbox, whose value is the present one. Uids from another
      // UIDVALIDITY could name different letters, so nothing is asked of the window before this.
      if (uidValidity !== window.uidValidity) throw new Refusal(409, 'ARCHIVE_UIDVALIDITY');
      return ask(window, ...args);
    });

const OPERATIONS: Record<string, Operation> = {
  listFolders: same('listFolders', 0),
  getInboxUnreadCount: same('getInboxUnreadCount', 0),
  listMessages: (mail, account, list: unknown) => mail.listMessages(account, readList(list).oneFolder),
  listAcrossFolders: (mail, account, list: unknown) =>
    mail.listAcrossFolders(account, readList(list).allFolders),
  readMessage: same('readMessage', 1),
  listThread: same('listThread', 1),
  readAttachment: same('readAttachment', 1),
  readAttachments: same('readAttachments', 2),
  updateFlags: same('updateFlags', 1),
  batchMessages: same('batchMessages', 1),
  inboxNotificationPage: same('inboxNotificationPage', 2),
  createMailFolder: same('createMailFolder', 1),
  renameMailFolder: same('renameMailFolder', 1),
  moveMailFolder: same('moveMailFolder', 1),
  deleteMailFolder: same('deleteMailFolder', 1),
  sendMessage: sendThrough,
  // The one archive operation without a UIDVALIDITY check, because it is where a client learns the
  // value that the others demand.
  archiveSnapshot: (mail, account, path: string) =>
    mail.withArchiveMailbox(account, path, async ({ uidValidity, headUid }) => ({ uidValidity, headUid })),
  archiveBounds: inWindow((window) => window.bounds()),
  archiveList: inWindow((window, first: number, last: number) => window.list(first, last)),
  archiveFlags: inWindow((window, first: number, last: number) => window.listFlags(first, last)),
  archiveNearest: inWindow((window, ...range: [number, number, boolean]) => window.nearestUid(...range)),
  archiveDownload: inWindow((window, uid: number) =>
    window.download(uid, async (source) => {
      // The whole letter is held in memory, since the JSON reply needs it as one string. `size` is
      // the length before base64, which makes 4 characters of every 3 bytes.
      const content = await buffer(source);
      return { size: content.length, base64: content.toString('base64') };
    }),
  ),
};

/** Mailboxes whose passwords only the service knows: it carries out every operation for the clients. */
export function mailGatewayChapter(settings: MailSettings): Chapter {
  return {
    signedIn: {
      async 'POST /v1/mail-connections/{id}/operation'({ user, params, body }) {
        const form = readForm(
          body,
          { operation: isText, args: Array.isArray, accountId: isText },
          { methodEpoch: isRevision },
        );
        // `Object.hasOwn` keeps inherited names such as `toString` from being taken for
        // operations.
        const operation = Object.hasOwn(OPERATIONS, form.operation) && OPERATIONS[form.operation];
        if (!operation) throw new MalformedRequest(`no operation ${form.operation}`);
        const connection = knownConnection(user, params.id, form.methodEpoch);
        if (connection.provider === 'outlook' || connection.provider === 'gmail') {
          throw new MalformedRequest('the client reads this mailbox itself');
        }
        requireConnected(connection);
        const login = mailLogins(user).get(connection.id);
        if (!login) throw new Refusal(503, 'mail_provider_unavailable');
        // The account takes the client's own id for this request, on a copy, so the stored login
        // stays unchanged.
        const account = { ...login, id: form.accountId };
        // Asked before the operation starts, so a folder that rules still need is refused while it
        // exists.
        if (form.operation === 'deleteMailFolder') requireUnusedByRules(user, connection.id, form.args[0]);
        // The `await` inside the block matters: a promise returned without it would reject
        // outside, and the error would miss `gatewayRefusal`.
        try {
          return { result: await operation(settings.mail, account, ...(form.args as never[])) };
        } catch (error) {
          throw gatewayRefusal(error);
        }
      },
    },
  };
}

/**
 * A refusal made on the way, such as the 409 from `inWindow`, goes through unchanged. Another
 * error with a listed code becomes a 409 with that code; everything else, including an error
 * without a code, becomes a 503 that tells the client no details.
 */
function gatewayRefusal(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  const code = errorCode(error) ?? '';
  return PASSED_ON.has(code) ? new Refusal(409, code) : new Refusal(503, 'mail_provider_unavailable');
}

const isFlag = oneOf(true, false);
const isPosition = (value: unknown): value is ListPosition =>
  isRecord(value) && isRevision(value.beforeUid) && isText(value.uidValidity);

/**
 * Checks a client's listing request and shapes it for both kinds of listing; the caller picks
 * `oneFolder` or `allFolders`.
 */
function readList(value: unknown) {
  const list = readForm(
    value,
    {
      folder: isText,
      query: isText,
      limit: isRevision,
      stable: isTrue,
      exactFolder: isFlag,
      groupByFolder: isFlag,
      starredOnly: isFlag,
      unreadOnly: isFlag,
      inboxStatus: isFlag,
      headersOnly: isFlag,
      cacheOnly: isFlag,
      preferLive: isFlag,
    },
    {
      exactSender: isText,
      filters: isObject,
      position: isPosition,
      verifyMessages: Array.isArray,
      emailId: isTrue,
      folderPositions: isObject,
    },
  );
  // Called only for its check, which throws on a malformed filter; the values are taken from
  // `list.filters` further down.
  if (list.filters) {
    readForm(
      list.filters,
      { from: isText, attachmentsOnly: isFlag },
      { since: isIsoTime, before: isIsoTime },
    );
  }
  const { folder, limit, exactFolder, inboxStatus, headersOnly, position, verifyMessages } = list;
  const { query, unreadOnly, starredOnly, exactSender, filters = {}, folderPositions = {} } = list;
  // What remains in `texts` is `from` and `attachmentsOnly`. The two days are split off because
  // they travel as text but are searched as `Date`.
  const { since, before, ...texts } = filters as Record<'since' | 'before', string | undefined>;
  const days = { ...(since && { since: new Date(since) }), ...(before && { before: new Date(before) }) };
  // Empty and false wishes are left out entirely, since the number of keys decides below whether
  // this is a search. With an empty query, both flags false and no sender or filters, `search` has
  // no keys and is omitted.
  const wanted = {
    ...(query && { query }),
    ...(unreadOnly && { unreadOnly }),
    ...(starredOnly && { starredOnly }),
  };
  const search: MailSearch = { ...wanted, ...(exactSender && { exactSender }), ...texts, ...days };
  const shared = { inboxStatus, headersOnly, ...(Object.keys(search).length > 0 && { search }) };
  const verify = verifyMessages && { verifyMessages: verifyMessages as MessageRef[] };
  // A position wins over `verifyMessages` here: when both are sent, only the position is passed
  // on. The listing across folders takes both.
  const oneFolder: ListingOptions = {
    ...shared,
    folder,
    limit,
    exactFolder,
    ...(position ? { position } : verify),
  };
  // Without `folderPositions` this is an empty map. A null position is kept as the value for its
  // folder.
  const positions = new Map(Object.entries(folderPositions as Record<string, ListPosition | null>));
  const allFolders: AcrossFoldersOptions = { ...shared, ...verify, positions };
  return { oneFolder, allFolders };
}

/**
 * An outgoing letter as JSON can carry it: file contents are base64 text until `sendThrough`
 * decodes them.
 */
type Travelling = Omit<OutgoingMessage, 'attachments'> & {
  displayName?: string;
  attachments?: { filename: string; contentType?: string; contentBase64: string }[];
};

/** Sends a letter and stores the copy in the Sent folder, because the client only learns about the delivery. */
export async function sendThrough(mail: MailAccess, account: PasswordAccount, input: Travelling) {
  // Comes first, so a letter with unacceptable recipients is refused before any file is decoded or
  // anything is sent.
  checkRecipients(input);
  const { displayName = account.displayName, attachments = [], ...message } = input;
  const files = attachments.map(({ contentBase64, ...file }) => {
    return { ...file, content: Buffer.from(contentBase64, 'base64') };
  });
  // `copy` is separated from the rest so that the reply holds only the delivery and not the letter
  // itself.
  const { copy, ...delivery } = await mail.sendMessage(
    { ...account, displayName },
    { ...message, attachments: files },
  );
  // With no copy to file, `sentCopySaved` is absent, which differs from false, the sign of a
  // failed attempt.
  if (!copy) return delivery;
  // The letter has already gone out here, so a failure to file it must not reject. It would reach
  // the client as a refusal, and sending again would deliver the letter twice.
  const sentCopySaved = await mail.fileSentCopy(account, copy).then(
    () => true,
    () => false,
  );
  return { ...delivery, sentCopySaved };
}
