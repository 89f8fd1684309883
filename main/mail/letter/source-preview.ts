/** Most previews can be read from this much of a letter. */
export const BEGINNING_BYTES = 64 * 1024;

/** Reads the preview from the beginning of a letter. Empty if it can't be read. */
export async function sourcePreview(source: Buffer): Promise<string> {
  // Loaded on demand, because the start has no time for it.
  const [{ readArchivedText }, { previewOf }] = await Promise.all([
    import('./parse-mail.ts'),
    import('../list/mail-preview.ts'),
  ]);
  return readArchivedText(source.subarray(0, BEGINNING_BYTES)).then(previewOf, () => '');
}
