/**
 * Makes something when it is first used. The browser takes 20 ms for the first of its formats and orders of a language,
 * which the first list after a start does without.
 */
export function onUse<Made>(make: () => Made): () => Made {
  let made: Made | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
