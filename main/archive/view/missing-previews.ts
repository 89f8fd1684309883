import type { MessageSummary } from '../../../shared/mail/message.ts';
import { BEGINNING_BYTES, sourcePreview } from '../../mail/letter/source-preview.ts';
import type { MailArchiveAccess } from '../store/mail-archive-access.ts';

type Archive = Pick<MailArchiveAccess, 'openRaw' | 'applyMessageChanges'>;

/** Earlier versions stored letters from the sync service without a preview. Such letters get one when they are listed. */
export function createMissingPreviews(archive: Archive) {
  /** Letters that have been tried: many have no text at all. */
  const read = new Set<string>();

  async function withPreview(summary: MessageSummary): Promise<MessageSummary> {
    if (summary.preview !== '' || read.has(summary.id)) return summary;
    read.add(summary.id);
    const preview = await readPreview(archive, summary).catch(() => '');
    if (preview === '') return summary;
    archive.applyMessageChanges([summary], { preview }).catch(() => {});
    return { ...summary, preview };
  }

  return (messages: readonly MessageSummary[]) => Promise.all(messages.map(withPreview));
}

async function readPreview(archive: Archive, summary: MessageSummary): Promise<string> {
  const source = await archive.openRaw(summary);
  if (!source) return '';
  const beginning: Buffer[] = [];
  let size = 0;
  for await (const piece of source as AsyncIterable<Buffer>) {
    beginning.push(piece);
    size += piece.length;
    if (size >= BEGINNING_BYTES) break;
  }
  return sourcePreview(Buffer.concat(beginning));
}
