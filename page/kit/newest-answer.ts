/**
 * Tells the answer to the newest question from those to earlier ones, which may come after it.
 *
 *     const isNewest = questions.ask();
 *     const rows = await bridge.list();
 *     if (isNewest()) show(rows);
 */
export function createQuestions() {
  let newest = 0;
  return {
    ask(): () => boolean {
      newest += 1;
      const own = newest;
      return () => own === newest;
    },
    /** Whatever is still on its way no longer counts. */
    outdate(): void {
      newest += 1;
    },
  };
}
