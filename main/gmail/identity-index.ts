import { createHmac, createSecretKey, type KeyObject, randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isUid, MAX_UID } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import { decryptMetadata, encryptMetadata } from '../archive/store/sealed-record.ts';
import { openLoggedDatabase } from '../kit/logged-database.ts';
import { missingProtection } from '../kit/sealed-file.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { gmailError, invalidResponse } from './gmail-errors.ts';
import { isGmailId } from './gmail-values.ts';
import { indexDamaged, isIndexDamage } from './index-damage.ts';
import { readProgress } from './index-progress.ts';

const KEY_BYTES = 32;
const IN_MEMORY = ':memory:';
const CLOSED_INDEX = 'Не удалось открыть индекс почты Gmail.';
/** The database is full of ids, but names neither a mailbox nor a message in the clear. */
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

/** The numbers of one mailbox's messages. A message has the same one in all folders, and no other ever gets it. */
export type MailboxNumbers = {
  /** The `uidValidity` of the whole mailbox. */
  epoch: string;
  uidFor(id: string): number | undefined;
  /** The numbers of all these messages; new ones are counted up in the order of the list. */
  assign(ids: readonly string[]): Map<string, number>;
  /** The Gmail id behind a number. */
  lookup(uid: number): string | undefined;
};

export type IdentityIndex = { mailbox(account: MailAccount): MailboxNumbers; close(): Promise<void> };

/** Gmail names its messages by texts, everything else here by numbers as IMAP has them. The index knows both. */
export async function openIdentityIndex(path: string, secrets: SecretStore): Promise<IdentityIndex> {
  const isKept = path !== IN_MEMORY;
  if (isKept && (await missingProtection(secrets))) {
    throw gmailError('Защищённое системное хранилище недоступно.', 'GMAIL_INDEX_ENCRYPTION');
  }
  if (isKept) await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const progress = isKept ? await readProgress(path) : undefined;
  const database = openLoggedDatabase(path);
  async function close(): Promise<void> {
    const noteClosed = progress?.count(database);
    database.close();
    await noteClosed?.();
  }
  try {
    database.exec(SCHEMA);
    const isNew = !database.prepare('SELECT id FROM gmail_index_key').get();
    if (!isNew && progress?.isBehind(database)) throw indexDamaged(CLOSED_INDEX);
    const key = createSecretKey(isKept ? await storedKey(database, secrets) : randomBytes(KEY_BYTES));
    const statements = prepareStatements(database);
    await progress?.noteOpened(database);
    return {
      mailbox: (account) => mailboxNumbers(database, statements, key, account),
      close,
    };
  } catch (error) {
    // Closing takes the log away, which a sound index would then seem to lack.
    if (isIndexDamage(error)) database.close();
    else await close();
    throw error;
  }
}

async function storedKey(database: DatabaseSync, secrets: SecretStore): Promise<Buffer> {
  const select = database.prepare('SELECT secret FROM gmail_index_key');
  const read = () => select.get()?.secret as Uint8Array | undefined;
  if (!read()) {
    const secret = await secrets.encrypt(Buffer.from(randomBytes(KEY_BYTES).toString('hex')));
    // Of two programs that open a new index at once the first one's key counts.
    database.prepare('INSERT OR IGNORE INTO gmail_index_key VALUES (1, ?)').run(secret);
  }
  const text = await secrets.decrypt(Buffer.from(read() ?? [])).catch((error: unknown) => {
    // A locked keyring says nothing about the index.
    throw errorCode(error) === 'ENCRYPTION_UNAVAILABLE' ? error : indexDamaged(CLOSED_INDEX, error);
  });
  const key = Buffer.from(text.toString(), 'hex');
  if (key.length === KEY_BYTES) return key;
  throw indexDamaged(CLOSED_INDEX);
}

type Statements = ReturnType<typeof prepareStatements>;

/** A database that is closed lets go of its file only when these are gone, too, and it knows just those prepared so. */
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
  // Connected anew, it is another mailbox: what was known of the old one no longer counts.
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
      // Mostly nothing is new, and then nothing has to wait for the disk.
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
        // Told below, like an id that opens and is another message's.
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

/** Random, and so large that no mail server counts its folders like that. */
function newEpoch(): string {
  return String(randomBytes(8).readBigUInt64BE() | (1n << 63n));
}
