/** An account takes the colour at its position in the account list, a sender the one of the message's UID. */
export const ACCOUNT_COLORS = ['#5b73d8', '#b2743d', '#8f68b7', '#3d897d', '#a75d75'] as const;

export function colorAt(index: number): string {
  return ACCOUNT_COLORS[Math.max(0, index) % ACCOUNT_COLORS.length] ?? ACCOUNT_COLORS[0];
}
