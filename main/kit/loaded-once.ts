/**
 * Loads or opens something when it is first needed, and keeps it. What failed is tried again for the next who needs it: a
 * virus scanner may have held the file.
 */
export function loadedOnce<Part>(load: () => Promise<Part>) {
  let loading: Promise<Part> | undefined;
  return {
    get(): Promise<Part> {
      loading ??= load().catch((error: unknown) => {
        loading = undefined;
        throw error;
      });
      return loading;
    },
    /** Undefined when nobody has needed it, or when it could not be loaded. */
    getIfLoaded: async (): Promise<Part | undefined> => loading?.catch(() => undefined),
    /** Whoever needs it next gets a new one. */
    forget(): void {
      loading = undefined;
    },
  };
}
