/** An account's colour follows from its position in the list, a sender's from the message's UID. */
export const ACCOUNT_COLORS = ['#5b73d8', '#b2743d', '#8f68b7', '#3d897d', '#a75d75'] as const;

export function colorAt(index: number): string {
  return ACCOUNT_COLORS[Math.max(0, index) % ACCOUNT_COLORS.length] ?? ACCOUNT_COLORS[0];
}
