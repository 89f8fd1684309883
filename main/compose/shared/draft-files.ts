/*
 * Carries the attachments of shared drafts to and from the service, sealed on the way. Reading
 * fetches the sealed bytes and opens them; storing seals, uploads, and uses that same read to
 * settle a 409. The store method clears only the copy it fetched back, so the bytes passed in
 * remain the caller's to clear.
 */
import type { DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { readBytes } from '../../kit/read-bytes.ts';
import { type ServiceRequest, unread } from '../../sync/ask-service.ts';
import { type AttachmentContent, readContent } from '../sending/letter-attachments.ts';
import { blobOf } from './body-in-slices.ts';
import type { DraftEnvelope } from './draft-envelope.ts';
import type { AskDrafts } from './draft-transport.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { SharedDraftError } from './shared-draft-error.ts';

export type DraftAttachmentFile = Pick<AttachmentContent, 'id' | 'bytes'>;
type Place = Pick<SharedDraftRecord, 'id' | 'connectionId'>;

const readFile: NonNullable<ServiceRequest['read']> = (response, maxBytes, onData) =>
  readBytes(response, maxBytes, 'Вложение слишком большое.', onData);

/** The attachments of shared drafts. An id names the same bytes for as long as its draft lives. */
export function createDraftFiles(ask: AskDrafts, envelope: DraftEnvelope) {
  const pathOf = ({ id }: Place, fileId: string) =>
    `/${encodeURIComponent(id)}/attachments/${encodeURIComponent(fileId)}`;

  /** The caller clears the content after use. */
  async function read(draft: Place, id: string): Promise<Buffer> {
    const sealed = await ask('GET', pathOf(draft, id), { read: readFile });
    return envelope.openAttachment(draft, id, sealed as Buffer);
  }

  return {
    read: (draft: Place, file: Pick<DraftAttachmentRef, 'id' | 'size'>) =>
      readContent({ ...file, read: () => read(draft, file.id) }),

    async store(
      draft: Place,
      { id, bytes }: DraftAttachmentFile,
      headers: Record<string, string>,
    ): Promise<void> {
      // As a Blob the body has a size from which the transport lengthens its timeout: 5,000,000
      // bytes add 50,000 ms to the usual 15,000.
      const body = await blobOf(await envelope.sealAttachment(draft, id, bytes));
      const path = `${pathOf(draft, id)}?connectionId=${encodeURIComponent(draft.connectionId)}`;
      const type = { 'Content-Type': 'application/octet-stream' };
      try {
        // The content type is spread last, so it wins over the same key in the caller's headers.
        await ask('PUT', path, { body, headers: { ...headers, ...type }, read: unread });
      } catch (error) {
        // Stored already by a try whose answer was lost. Sealed anew, equal files differ.
        if (!(error instanceof SharedDraftError) || error.status !== 409) throw error;
        // If this read fails, its own error reaches the caller in place of the 409.
        const stored = await read(draft, id);
        const isSame = stored.equals(bytes);
        stored.fill(0);
        // Under this id the service holds other bytes, so the refusal stands; with equal bytes the
        // upload counts as done.
        if (!isSame) throw error;
      }
    },
  };
}
