import type { OfflineMessage } from '../../../shared/archive/operations.ts';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import { isRecord } from '../../../shared/records.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { createSealedFile } from '../../kit/sealing/sealed-file.ts';
import { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import type { SecretStore } from '../../shell/desktop-shell.ts';

const MAX_MESSAGES = 40;
const MAX_JSON_BYTES = 4 * 1024 * 1024;
const MAX_FILE_BYTES = 2 * MAX_JSON_BYTES;
const MAX_TEXT = 100_000;

export type OfflineMail = ReturnType<typeof createOfflineMail>;

/** Keeps the texts of recently opened messages in one encrypted file for reading offline. */
export function createOfflineMail({ file, secrets }: { file: string; secrets: SecretStore }) {
  const inTurn = createSerialQueue();

  const cache = createSealedFile({
    path: file,
    secrets,
    maxFileBytes: MAX_FILE_BYTES,
    unprotected: () => new UserError('Шифрование офлайн-писем недоступно.'),
    tooLarge: () => new UserError('Размер офлайн-кэша превышает лимит.'),
  });

  async function read(): Promise<OfflineMessage[]> {
    const content = await cache.read();
    if (content === undefined) return [];
    const stored: unknown = JSON.parse(content.toString());
    const messages = isRecord(stored) && stored.version === 1 ? stored.messages : undefined;
    if (!Array.isArray(messages) || messages.length > MAX_MESSAGES) {
      throw new UserError('Не удалось прочитать офлайн-кэш.', { code: 'CONTENT_UNREADABLE' });
    }
    return messages;
  }

  /** A damaged cache counts as empty when it is written to, because the servers still have all of its messages. */
  const readForChange = () =>
    read().catch((error: unknown): OfflineMessage[] => {
      if (errorCode(error) === 'CONTENT_UNREADABLE') return [];
      throw error;
    });

  async function write(messages: readonly OfflineMessage[]): Promise<void> {
    if (messages.length === 0) return cache.remove();
    await cache.write(cacheBytes(messages));
  }

  return {
    /** Fails if the system can't encrypt. */
    ensureAvailable: cache.requireProtection,
    list: (accountIds: ReadonlySet<string>) =>
      inTurn(async () => (await read()).filter(({ accountId }) => accountIds.has(accountId))),
    save: (message: FormattedMessage) =>
      inTurn(async () => {
        const entry = offlineMessage(message);
        const others = (await readForChange()).filter((kept) => messageKey(kept) !== messageKey(entry));
        await write([entry, ...others].slice(0, MAX_MESSAGES));
      }),
    clear: () => inTurn(() => write([])),
    removeAccount: (accountId: string) =>
      inTurn(async () => {
        const messages = await readForChange();
        const others = messages.filter((kept) => kept.accountId !== accountId);
        if (others.length < messages.length) await write(others);
      }),
  };
}

/** Returns the newest messages that fit into the file. */
function cacheBytes(messages: readonly OfflineMessage[]): Buffer {
  const [start, end] = ['{"version":1,"messages":[', ']}'];
  let size = start.length + end.length;
  const kept: string[] = [];
  for (const message of messages) {
    const json = JSON.stringify(message);
    size += Buffer.byteLength(json) + (kept.length > 0 ? 1 : 0);
    if (size > MAX_JSON_BYTES) break;
    kept.push(json);
  }
  return Buffer.from(start + kept.join(',') + end);
}

function offlineMessage(message: FormattedMessage): OfflineMessage {
  const { uid, uidValidity, accountId, folder, subject, from, date, preview, text } = message;
  return {
    uid,
    ...(uidValidity !== undefined && { uidValidity }),
    accountId,
    folder,
    subject: (subject ?? '').slice(0, 2_000),
    from: { name: (from?.name ?? '').slice(0, 300), address: (from?.address ?? '').slice(0, 320) },
    date,
    preview: (preview ?? '').slice(0, 240),
    text: (text || preview || '').slice(0, MAX_TEXT),
    truncated: (text ?? '').length > MAX_TEXT,
    cachedAt: new Date().toISOString(),
  };
}

function messageKey({ accountId, folder, uidValidity, uid }: OfflineMessage): string {
  return JSON.stringify([accountId, folder, uidValidity, uid]);
}
