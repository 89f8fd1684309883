import type { ProfileDocument } from '../profile/profile-document.ts';
import { type ServerCopy, sealOf } from './server-copy.ts';

/** A service is restored from a backup of the last weeks. */
const MAX_SEEN = 200;

/** Called whenever this computer and a copy have agreed. */
export function noteSeenCopy(profile: ProfileDocument, seal: unknown): void {
  if (typeof seal !== 'string' || profile.syncCopiesSeen?.at(-1) === seal) return;
  const others = (profile.syncCopiesSeen ?? []).filter((other) => other !== seal);
  profile.syncCopiesSeen = [...others, seal].slice(-MAX_SEEN);
}

/** Whether a copy is an earlier one again, whatever number it has now: nothing in it is news. */
export function isSeenBefore({ syncCopiesSeen: seen }: ProfileDocument, { payload }: ServerCopy): boolean {
  const seal = sealOf(payload);
  return typeof seal === 'string' && seen?.at(-1) !== seal && Boolean(seen?.includes(seal));
}
