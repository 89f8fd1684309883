import type { DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { SEAL_BYTES } from '../../kit/sealed-bytes.ts';
import { unread } from '../../sync/ask-service.ts';
import type { AttachmentContent } from '../sending/letter-attachments.ts';
import { blobOf, readExactly } from './body-in-slices.ts';
import type { DraftEnvelope } from './draft-envelope.ts';
import type { AskDrafts } from './draft-transport.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';

export type DraftAttachmentFile = Pick<AttachmentContent, 'id' | 'bytes'>;
type Place = Pick<SharedDraftRecord, 'id' | 'connectionId'>;

/** The attachments of shared drafts. An id names the same bytes for as long as its draft lives. */
export function createDraftFiles(ask: AskDrafts, envelope: DraftEnvelope) {
  const pathOf = ({ id }: Place, fileId: string) =>
    `/${encodeURIComponent(id)}/attachments/${encodeURIComponent(fileId)}`;

  /** Nothing when the stored file has another length. */
  async function readOfLength(draft: Place, id: string, size: number): Promise<Buffer | undefined> {
    const length = size + SEAL_BYTES;
    const sealed = await ask('GET', pathOf(draft, id), { length, read: readExactly });
    return Buffer.isBuffer(sealed) ? envelope.openAttachment(draft, id, sealed) : undefined;
  }

  return {
    /** The caller clears the content after use. */
    async read(draft: Place, { id, size }: Pick<DraftAttachmentRef, 'id' | 'size'>): Promise<Buffer> {
      const content = await readOfLength(draft, id, size);
      if (!content) throw new UserError('Размер вложения изменился.');
      return content;
    },

    async store(
      draft: Place,
      { id, bytes }: DraftAttachmentFile,
      headers: Record<string, string>,
    ): Promise<void> {
      const body = await blobOf(await envelope.sealAttachment(draft, id, bytes));
      const path = `${pathOf(draft, id)}?connectionId=${encodeURIComponent(draft.connectionId)}`;
      const type = { 'Content-Type': 'application/octet-stream' };
      try {
        await ask('PUT', path, { body, headers: { ...headers, ...type }, read: unread });
      } catch (error) {
        // Stored already by a try whose answer was lost. Sealed anew, equal files differ.
        if (!(error instanceof SharedDraftError) || error.status !== 409) throw error;
        const stored = await readOfLength(draft, id, bytes.length);
        const isSame = stored?.equals(bytes);
        stored?.fill(0);
        if (!isSame) throw error;
      }
    },
  };
}
