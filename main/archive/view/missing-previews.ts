import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { MailArchiveAccess } from '../store/mail-archive-access.ts';

/** Of a letter, enough for its preview in most cases. */
const BEGINNING_BYTES = 64 * 1024;

type Archive = Pick<MailArchiveAccess, 'openRaw' | 'applyMessageChanges'>;

/** Letters that the sync service has fetched are stored without a preview. They get one when they are listed. */
export function createMissingPreviews(archive: Archive) {
  /** Many letters have no text at all. */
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
  // Loaded with the first such letter: the start of the program has no time for it.
  const [{ readArchivedText }, { previewOf }] = await Promise.all([
    import('../../mail/letter/parse-mail.ts'),
    import('../../mail/mail-preview.ts'),
  ]);
  return previewOf(await readArchivedText(Buffer.concat(beginning)));
}
