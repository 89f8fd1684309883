/** The beginning of a letter holds its preview in most cases. */
export const BEGINNING_BYTES = 64 * 1024;

/** The preview of a letter, by its beginning; the empty text when that can't be read. */
export async function sourcePreview(source: Buffer): Promise<string> {
  // Loaded with the first such letter: the start of the program has no time for it.
  const [{ readArchivedText }, { previewOf }] = await Promise.all([
    import('./parse-mail.ts'),
    import('../mail-preview.ts'),
  ]);
  return readArchivedText(source.subarray(0, BEGINNING_BYTES)).then(previewOf, () => '');
}
