/*
 * Encrypts and decrypts the manifests and attachments of shared drafts under one key derived from
 * the vault key. The key stays in the closure, and each piece is bound to a purpose text that must
 * be rebuilt exactly to open it. A record from the service passes a shape check, then decryption,
 * then a comparison of its manifest with the attachment ids beside it. A failure in one of these
 * three ends in the same user error.
 */
import { hkdfSync } from 'node:crypto';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { openSealedBytes, sealBytes } from '../../kit/sealed-bytes.ts';
import type { SharedDraftManifest, SharedDraftRecord } from './shared-draft.ts';

/** What was sealed under this label opens under no other: every client has it, and it never changes. */
const PURPOSE = 'velmora-mail:shared-drafts:v1';
const KEY_BYTES = 32;
/** 12 bytes as base64. */
const NONCE_LENGTH = 16;

type Place = Pick<SharedDraftRecord, 'id' | 'connectionId'>;
export type DraftEnvelope = ReturnType<typeof createDraftEnvelope>;

/** Seals drafts for one user. The service can't pass off one draft, revision or file as another. */
export function createDraftEnvelope(userId: string, vaultKey: string) {
  const key = deriveKey(vaultKey);
  // JSON keeps the borders between the parts, so ids "a" and "bc" can't pass for "ab" and "c".
  // Order and type count too: revision 3 and "3" give different texts.
  const purpose = ({ connectionId, id }: Place, kind: 'manifest' | 'attachment', version: number | string) =>
    JSON.stringify([PURPOSE, userId, connectionId, id, kind, version]);

  async function open(sealed: Buffer, purposeText: string): Promise<Buffer> {
    try {
      // Without the await a rejected promise would leave before the catch could turn it into the
      // user error.
      return await openSealedBytes(sealed, key, purposeText);
    } catch (cause) {
      throw unreadable(cause);
    }
  }

  return {
    async sealManifest(draft: Place, revision: number, manifest: SharedDraftManifest): Promise<string> {
      const plaintext = Buffer.from(JSON.stringify(manifest));
      try {
        // Awaited here so that the finally block clears the plaintext only once sealing has ended.
        const sealed = await sealBytes(plaintext, key, purpose(draft, 'manifest', revision));
        return sealed.toString('base64');
      } finally {
        plaintext.fill(0);
      }
    },

    /** A draft as the service answers it. Without content there is nothing to open. */
    async openDraft(record: unknown): Promise<SharedDraftRecord> {
      if (!isDraftRecord(record)) throw unreadable();
      const { ciphertext, attachmentIds, ...draft } = record;
      if (ciphertext === undefined) return draft;
      const plaintext = await open(
        Buffer.from(String(ciphertext), 'base64'),
        purpose(draft, 'manifest', draft.revision),
      );
      try {
        // Fatal decoding throws on broken UTF-8 instead of putting replacement characters into the
        // letter.
        const content: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
        if (!isManifestOf(content, attachmentIds)) throw unreadable();
        return { ...draft, content, writing: writingOf(String(ciphertext)) };
      } finally {
        plaintext.fill(0);
      }
    },

    sealAttachment: (draft: Place, id: string, content: Buffer) =>
      sealBytes(content, key, purpose(draft, 'attachment', id)),
    openAttachment: (draft: Place, id: string, sealed: Buffer) =>
      open(sealed, purpose(draft, 'attachment', id)),
  };
}

/** The nonce that begins what is sealed is random. */
export const writingOf = (ciphertext: string) => ciphertext.slice(0, NONCE_LENGTH);

/** No session is used without a valid data key. */
function deriveKey(vaultKey: string): Buffer {
  const dataKey = Buffer.from(vaultKey, 'base64url');
  try {
    return Buffer.from(hkdfSync('sha256', dataKey, Buffer.alloc(KEY_BYTES), PURPOSE, KEY_BYTES));
  } finally {
    dataKey.fill(0);
  }
}

type DraftRecord = SharedDraftRecord & { ciphertext?: unknown; attachmentIds?: unknown };

export function isDraftRecord(value: unknown): value is DraftRecord {
  if (!isRecord(value)) return false;
  const { id, connectionId, state, revision } = value;
  // The revision goes into the purpose text, so "3", 1.5 and NaN are refused here; zero and
  // negative integers pass.
  return [id, connectionId, state].every((text) => typeof text === 'string') && Number.isInteger(revision);
}

/**
 * Ids must agree in number and position: a manifest with a, b fails against b, a, while two empty
 * lists match. Other fields of the manifest are not looked at.
 */
function isManifestOf(value: unknown, attachmentIds: unknown): value is SharedDraftManifest {
  if (!isRecord(value) || !Array.isArray(value.attachments) || !Array.isArray(attachmentIds)) return false;
  const { attachments } = value;
  return (
    attachments.length === attachmentIds.length &&
    attachments.every((attachment, index) => isRecord(attachment) && attachment.id === attachmentIds[index])
  );
}

function unreadable(cause?: unknown): UserError {
  return new UserError('Не удалось расшифровать общий черновик. Проверьте пароль Velmora Sync.', { cause });
}
