/*
 * Simulates a mail server with a map from full folder path to messages; subfolders are entries of
 * their own whose paths share a prefix. Operations find folders through `#folder`, which throws if
 * there is none, and messages enter a folder only through `#put`, which assigns the UID. Methods
 * that stand for a change by the client call `#connect` first, so a mailbox that takes no changes
 * fails before anything is touched, while listing and reading go on working. Tests set up their
 * folders with `add`, which skips that check.
 */
import type {
  BatchInput,
  BatchResult,
  ListingOptions,
  MessagePage,
} from '../main/mail/access/mail-access.ts';
import type { MailAccount } from '../shared/accounts/account.ts';
import type { FormattedMessage } from '../shared/mail/document.ts';
import { type MailFolder, samePath } from '../shared/mail/folder.ts';
import { UserError } from '../shared/user-error.ts';
import { testMessage } from './test-message.ts';

type StoredMessage = { uid: number; name: string; read: boolean; starred: boolean };
/**
 * `lastUid` only grows, so outside "stable" mode a UID isn't given out again after its message has
 * left.
 */
type StoredFolder = {
  uidValidity: string;
  lastUid: number;
  specialUse: string | null;
  messages: StoredMessage[];
};

/**
 * A mailbox in memory with the operations that list and change it, for tests with thousands of runs. The behaviour of
 * real servers is tested with real servers.
 */
export class SimulatedMailbox {
  readonly folders = new Map<string, StoredFolder>();
  /**
   * Whether the server reports the new UIDs of moved messages, as most do. With "stable", all folders have the same
   * UIDVALIDITY, and a message keeps its UID everywhere.
   */
  readonly uids: 'told' | 'untold' | 'stable';
  /** If false, the server can be read but accepts no changes. */
  takesChanges = true;
  #account: MailAccount;
  #folderCount = 0;
  #messageCount = 0;

  constructor(account: MailAccount, uids: SimulatedMailbox['uids'] = 'told') {
    this.#account = account;
    this.uids = uids;
  }

  add(path: string, names: string[] = [], specialUse: string | null = null): void {
    this.#folderCount += 1;
    // Outside "stable" mode the counter gives a new value to each added folder, so one that is
    // deleted and created again under the same path is recognisable as a different folder.
    const uidValidity = this.uids === 'stable' ? '9223372036854775809' : String(this.#folderCount);
    const folder: StoredFolder = { uidValidity, lastUid: 0, specialUse, messages: [] };
    this.folders.set(path, folder);
    for (const name of names) this.#put(folder, { name, read: false, starred: false });
  }

  async listFolders(): Promise<MailFolder[]> {
    return [...this.folders].map(([path, { specialUse, messages }]) => {
      const cut = path.lastIndexOf('/');
      // For a top-level folder `cut` is -1, and without the lower bound of 0 the slice would turn
      // "INBOX" into the parent "INBO". With it the parent is empty. "Work/2026" gives the parent
      // "Work" and the name "2026".
      const parentPath = path.slice(0, Math.max(cut, 0));
      const unread = messages.filter(({ read }) => !read).length;
      return {
        path,
        name: path.slice(cut + 1),
        specialUse,
        delimiter: '/',
        parentPath,
        total: messages.length,
        unread,
      };
    });
  }

  async listMessages(_account: MailAccount, { folder = 'INBOX' }: ListingOptions): Promise<MessagePage> {
    const { uidValidity, messages } = this.#folder(folder);
    const summaries = messages.map(({ uid, name, read, starred }) =>
      testMessage(uid, {
        id: `${this.#account.id}:${folder}:${uid}`,
        accountId: this.#account.id,
        folder,
        uidValidity,
        subject: name,
        messageId: `<${name}@example.org>`,
        read,
        starred,
        date: '2026-01-02T03:04:05.000Z',
      }),
    );
    // Messages are stored in order of arrival, so reversing puts the latest first. The whole
    // folder is one page, hence no `next`.
    return { messages: summaries.toReversed(), next: null, reset: false, inboxUnread: null };
  }

  async readMessage(
    account: MailAccount,
    { folder, uid }: { folder: string; uid: number },
  ): Promise<FormattedMessage> {
    const { messages } = await this.listMessages(account, { folder });
    const message = messages.find((listed) => listed.uid === uid);
    if (!message) throw new UserError('Письмо больше не существует в этой папке', { code: 'NOT_FOUND' });
    // A stored message has no body, so its name serves as both subject and text.
    return { ...message, text: message.subject, replyTo: [], inReplyTo: '', references: [], attachments: [] };
  }

  async getInboxUnreadCount(): Promise<number> {
    return this.#folder('INBOX').messages.filter(({ read }) => !read).length;
  }

  async updateFlags(
    _account: MailAccount,
    input: { folder: string; uid: number; read?: boolean; starred?: boolean },
  ) {
    this.#connect();
    const message = this.#folder(input.folder).messages.find(({ uid }) => uid === input.uid);
    if (!message) throw new UserError('Письмо не найдено', { code: 'NOT_FOUND' });
    // An omitted flag keeps its value, whereas an explicit false is applied, which `||` would not
    // do.
    message.read = input.read ?? message.read;
    message.starred = input.starred ?? message.starred;
    return { ok: true as const };
  }

  async batchMessages(
    _account: MailAccount,
    { folder, uids, action, destination }: BatchInput,
  ): Promise<BatchResult> {
    this.#connect();
    const source = this.#folder(folder);
    // UIDs that are no longer in the folder are skipped without an error and are missing from
    // `applied`, which follows the folder's order and not that of the request.
    const present = source.messages.filter(({ uid }) => uids.includes(uid));
    const applied = present.map(({ uid }) => uid);
    if (action === 'read' || action === 'unread')
      for (const message of present) message.read = action === 'read';
    if (action === 'star' || action === 'unstar')
      for (const message of present) message.starred = action === 'star';
    // Flag actions end here, and so does a move without a destination, into the same folder or
    // with nothing left to move.
    if (action !== 'move' || !destination || destination === folder || applied.length === 0) {
      return { applied, moved: false, undo: [] };
    }
    // Looked up before the source changes, so a missing destination throws while the messages are
    // still in place.
    const target = this.#folder(destination);
    source.messages = source.messages.filter((message) => !present.includes(message));
    // Each entry describes the way back: where the message is now, and the original folder as its
    // `destination`. Moving UID 3 into a folder whose `lastUid` is 7 gives `sourceUid` 3 and `uid`
    // 8.
    const undo = present.map((message) => {
      const { uid } = this.#put(target, message);
      return {
        sourceUid: message.uid,
        uid,
        folder: destination,
        uidValidity: target.uidValidity,
        destination: folder,
      };
    });
    // The messages have moved in any case; only the report of their new UIDs depends on the mode.
    return { applied, moved: true, destination, undo: this.uids === 'told' ? undo : [] };
  }

  async createMailFolder(_account: MailAccount, { parentPath, name }: { parentPath?: string; name: string }) {
    this.#connect();
    const path = parentPath === undefined ? name : `${parentPath}/${name}`;
    // Called only for its error if the parent doesn't exist.
    if (parentPath !== undefined) this.#folder(parentPath);
    this.#refuseTaken(path);
    this.add(path);
    return { path };
  }

  async renameMailFolder(_account: MailAccount, { path, name }: { path: string; name: string }) {
    this.#connect();
    // Keeps everything up to the last slash, so "Work/Old" renamed to "New" becomes "Work/New".
    // Without a slash the kept part is empty.
    return this.#rename(path, path.slice(0, path.lastIndexOf('/') + 1) + name);
  }

  async moveMailFolder(_account: MailAccount, { path, parentPath }: { path: string; parentPath?: string }) {
    this.#connect();
    const name = path.slice(path.lastIndexOf('/') + 1);
    return this.#rename(path, parentPath === undefined ? name : `${parentPath}/${name}`);
  }

  async deleteMailFolder(_account: MailAccount, { path }: { path: string }) {
    this.#connect();
    this.#folder(path);
    this.folders.delete(path);
  }

  #put(
    folder: StoredFolder,
    { uid: oldUid, ...message }: Omit<StoredMessage, 'uid'> & { uid?: number },
  ): StoredMessage {
    this.#messageCount += 1;
    folder.lastUid += 1;
    // In "stable" mode a moved message brings its UID along, and a new one takes the mailbox-wide
    // count, so UIDs don't collide between folders. Otherwise the folder numbers its own messages.
    const uid = this.uids === 'stable' ? (oldUid ?? this.#messageCount) : folder.lastUid;
    const stored = { ...message, uid };
    folder.messages.push(stored);
    return stored;
  }

  #rename(path: string, newPath: string) {
    this.#folder(path);
    // Both checks come before the first change, so a refused rename leaves the map as it was.
    this.#refuseTaken(newPath);
    // The slash in the prefix keeps "Workshop" out when "Work" is renamed. Copying the matches
    // into an array first allows the map to be changed during the loop.
    const moved = [...this.folders].filter(([other]) => other === path || other.startsWith(`${path}/`));
    const renamedPaths = moved.map(([old, folder]): [string, string] => {
      this.folders.delete(old);
      // Replaces only the leading path: with "Work" renamed to "Archive", "Work/2025" becomes
      // "Archive/2025". The folder object itself is kept, and with it UIDVALIDITY, UIDs and
      // messages.
      this.folders.set(newPath + old.slice(path.length), folder);
      return [old, newPath + old.slice(path.length)];
    });
    return { path: newPath, previousPath: path, renamedPaths, delimiter: '/' };
  }

  #connect(): void {
    // A plain error with a system code, like a refused connection, and not a `UserError` as for a
    // missing folder.
    if (!this.takesChanges) throw Object.assign(new Error('offline'), { code: 'ECONNREFUSED' });
  }

  #refuseTaken(path: string): void {
    if (this.folders.has(path))
      throw new UserError('Папка с таким названием уже существует.', { code: 'FOLDER_CONFLICT' });
  }

  #folder(path: string): StoredFolder {
    // Searches with `samePath` instead of the map's exact lookup, so spellings which that function
    // treats as equal reach the same folder.
    const found = [...this.folders].find(([other]) => samePath(other, path));
    if (!found)
      throw new UserError('Папка отсутствует на сервере. Обновите список папок.', { code: 'FOLDER_MISSING' });
    return found[1];
  }
}
