/**
 * Distinguishes the newest request from earlier ones, whose answers may arrive later.
 *
 * const isNewest = questions.ask();
 * const rows = await bridge.list();
 * if (isNewest()) show(rows);
 */
export function createQuestions() {
  let newest = 0;
  return {
    ask(): () => boolean {
      newest += 1;
      const own = newest;
      return () => own === newest;
    },
    /** Makes all pending answers outdated. */
    outdate(): void {
      newest += 1;
    },
  };
}
