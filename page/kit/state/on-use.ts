/**
 * Creates a value on first use. The browser takes 20 ms for its first formatter or collator, which the first list
 * after a start doesn't need.
 */
export function onUse<Made>(make: () => Made): () => Made {
  let made: Made | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
