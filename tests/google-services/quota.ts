const MINUTE = 60_000;

/** Counts each person's requests to Google in the current minute. */
export function createQuota({ unitsPerMinute, now }: { unitsPerMinute: number; now: () => number }) {
  const spent = new Map<string, { since: number; units: number }>();
  return {
    /** Returns false if the quota is used up; then nothing is spent. */
    spend(email: string, units: number): boolean {
      const last = spent.get(email);
      const current = last && now() - last.since < MINUTE ? last : { since: now(), units: 0 };
      if (current.units + units > unitsPerMinute) return false;
      current.units += units;
      spent.set(email, current);
      return true;
    },
  };
}
export type Quota = ReturnType<typeof createQuota>;
