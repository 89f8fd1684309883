/**
 * Distinguishes the newest request from earlier ones, whose answers may arrive later.
 *
 * const isNewest = requests.begin();
 * const rows = await bridge.list();
 * if (isNewest()) show(rows);
 */
export function trackNewestRequest() {
  let newest = 0;
  return {
    begin(): () => boolean {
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
