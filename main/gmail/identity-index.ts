import { createHmac, createSecretKey, type KeyObject, randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isUid, MAX_UID } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import { decryptMetadata, encryptMetadata } from '../archive/store/sealed-record.ts';
import { openLoggedDatabase } from '../kit/files/logged-database.ts';
import { missingProtection } from '../kit/sealing/sealed-file.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { gmailError, invalidResponse } from './gmail-errors.ts';
import { isGmailId } from './gmail-values.ts';
import { indexDamaged } from './index-damage.ts';

const KEY_BYTES = 32;
const IN_MEMORY = ':memory:';
const CLOSED_INDEX = 'Не удалось открыть индекс почты Gmail.';
/** Message ids are encrypted and mailboxes are stored as keyed hashes, so that the database reveals neither. */
const SCHEMA = `
  PRAGMA synchronous = FULL;
  CREATE TABLE IF NOT EXISTS gmail_index_key (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    secret BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS gmail_index_mailboxes (
    id TEXT PRIMARY KEY,
    epoch TEXT NOT NULL,
    last_uid INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS gmail_index_messages (
    mailbox TEXT NOT NULL REFERENCES gmail_index_mailboxes (id),
    uid INTEGER NOT NULL,
    digest TEXT NOT NULL,
    provider_id BLOB NOT NULL,
    PRIMARY KEY (mailbox, uid),
    UNIQUE (mailbox, digest)
  );
`;

/** The numbers of one mailbox's messages. A message has the same number in all folders, and numbers are never reused. */
export type MailboxNumbers = {
  /** The `uidValidity` of the whole mailbox. */
  epoch: string;
  uidFor(id: string): number | undefined;
  /** Returns the numbers of these messages. New messages are numbered in the order of the list. */
  assign(ids: readonly string[]): Map<string, number>;
  /** The Gmail id of the message with this number. */
  lookup(uid: number): string | undefined;
};

export type IdentityIndex = { mailbox(account: MailAccount): MailboxNumbers; close(): Promise<void> };

/**
 * Opens the index that maps Gmail's message ids to numbers. The rest of the program identifies messages by number, as
 * IMAP does.
 */
export async function openIdentityIndex(path: string, secrets: SecretStore): Promise<IdentityIndex> {
  const isKept = path !== IN_MEMORY;
  if (isKept && (await missingProtection(secrets))) {
    throw gmailError('Защищённое системное хранилище недоступно.', 'GMAIL_INDEX_ENCRYPTION');
  }
  if (isKept) await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const database = openLoggedDatabase(path);
  try {
    database.exec(SCHEMA);
    const key = createSecretKey(isKept ? await storedKey(database, secrets) : randomBytes(KEY_BYTES));
    const statements = prepareStatements(database);
    return {
      mailbox: (account) => mailboxNumbers(database, statements, key, account),
      close: async () => database.close(),
    };
  } catch (error) {
    database.close();
    throw error;
  }
}

async function storedKey(database: DatabaseSync, secrets: SecretStore): Promise<Buffer> {
  const select = database.prepare('SELECT secret FROM gmail_index_key');
  const read = () => select.get()?.secret as Uint8Array | undefined;
  if (!read()) {
    const secret = await secrets.encrypt(Buffer.from(randomBytes(KEY_BYTES).toString('hex')));
    // If two programs open a new index at once, both use the key that was stored first.
    database.prepare('INSERT OR IGNORE INTO gmail_index_key VALUES (1, ?)').run(secret);
  }
  const text = await secrets.decrypt(Buffer.from(read() ?? [])).catch((error: unknown) => {
    // A locked keyring doesn't mean that the index is damaged.
    throw errorCode(error) === 'ENCRYPTION_UNAVAILABLE' ? error : indexDamaged(CLOSED_INDEX, error);
  });
  const key = Buffer.from(text.toString(), 'hex');
  if (key.length === KEY_BYTES) return key;
  throw indexDamaged(CLOSED_INDEX);
}

type Statements = ReturnType<typeof prepareStatements>;

/** SQLite keeps the file open until these statements are released too, and it tracks only statements prepared this way. */
function prepareStatements(database: DatabaseSync) {
  const inMailbox = 'FROM gmail_index_messages WHERE mailbox = ?';
  return {
    record: database.prepare('SELECT epoch, last_uid FROM gmail_index_mailboxes WHERE id = ?'),
    addRecord: database.prepare('INSERT OR IGNORE INTO gmail_index_mailboxes VALUES (?, ?, 0)'),
    setLastUid: database.prepare('UPDATE gmail_index_mailboxes SET last_uid = ? WHERE id = ?'),
    byDigest: database.prepare(`SELECT uid ${inMailbox} AND digest = ?`),
    byUid: database.prepare(`SELECT digest, provider_id ${inMailbox} AND uid = ?`),
    add: database.prepare('INSERT INTO gmail_index_messages VALUES (?, ?, ?, ?)'),
  };
}

function mailboxNumbers(
  database: DatabaseSync,
  statements: Statements,
  key: KeyObject,
  { id: accountId, cloudConnection }: MailAccount,
): MailboxNumbers {
  const digest = (...parts: unknown[]) =>
    createHmac('sha256', key).update(JSON.stringify(parts)).digest('hex');
  // A mailbox that is connected again counts as a new one, and the old numbers no longer apply.
  const owner = cloudConnection?.ownerId ?? null;
  const mailbox = digest('velmora-mail/gmail/mailbox/v1', accountId, owner, cloudConnection?.id ?? null);
  const messageDigest = (id: string) => digest('velmora-mail/gmail/message/v1', mailbox, id);
  const sealedAs = (uid: number) => `${mailbox}:${uid}`;

  const record = () => statements.record.get(mailbox);
  if (!record()) statements.addRecord.run(mailbox, newEpoch());

  const uidOf = (messageDigest: string) =>
    statements.byDigest.get(mailbox, messageDigest)?.uid as number | undefined;

  function add(digests: ReadonlyMap<string, string>): void {
    let uid = Number(record()?.last_uid);
    for (const [id, digest] of digests) {
      if (uidOf(digest) !== undefined) continue;
      if (uid >= MAX_UID) throw gmailError('Локальный индекс Gmail достиг предела.', 'GMAIL_INDEX_FULL');
      uid += 1;
      statements.add.run(mailbox, uid, digest, encryptMetadata(key, sealedAs(uid), id));
    }
    statements.setLastUid.run(uid, mailbox);
  }

  return {
    epoch: String(record()?.epoch),
    uidFor: (id) => uidOf(messageDigest(id)),

    assign(ids) {
      if (!ids.every(isGmailId)) throw invalidResponse();
      const digests = new Map(ids.map((id) => [id, messageDigest(id)]));
      const known = () => Array.from(digests, ([id, digest]) => [id, uidOf(digest)] as const);
      let numbers = known();
      // Usually all messages are known, and then no write to the disk is needed.
      if (numbers.some(([, uid]) => uid === undefined)) {
        inTransaction(database, () => add(digests));
        numbers = known();
      }
      return new Map(numbers.map(([id, uid]) => [id, Number(uid)]));
    },

    lookup(uid) {
      if (!isUid(uid)) throw gmailError('Некорректный UID письма.');
      const row = statements.byUid.get(mailbox, uid);
      if (!row) return undefined;
      try {
        const id = decryptMetadata(key, sealedAs(uid), row.provider_id as Uint8Array);
        if (isGmailId(id) && messageDigest(id) === row.digest) return id;
      } catch {
        // Reported below, like an id that belongs to another message.
      }
      throw indexDamaged('Не удалось прочитать индекс писем Gmail.');
    },
  };
}

function inTransaction(database: DatabaseSync, work: () => void): void {
  database.exec('BEGIN IMMEDIATE');
  try {
    work();
    database.exec('COMMIT');
  } catch (error) {
    if (database.isTransaction) database.exec('ROLLBACK');
    throw error;
  }
}

/** A random value in a range that no mail server uses for its `uidValidity`. */
function newEpoch(): string {
  return String(randomBytes(8).readBigUInt64BE() | (1n << 63n));
}
