/**
 * Loads a part of the program when it is first needed. What failed is tried again for the next who needs it: a virus
 * scanner may have held the file.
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
    /** Undefined when nobody has needed it. */
    getIfLoaded: () => loading,
  };
}
