/**
 * Loads or opens something on first use and keeps it. After a failure, the next call tries again, because a virus
 * scanner may have locked the file.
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
    /** Undefined if it wasn't loaded or failed to load. */
    getIfLoaded: async (): Promise<Part | undefined> => loading?.catch(() => undefined),
    /** The next call loads it again. */
    forget(): void {
      loading = undefined;
    },
  };
}
