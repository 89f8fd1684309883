import type { ProfileDocument } from '../../profile/profile-document.ts';
import { refFor, valuesOf } from '../settings/stored-settings.ts';
import { stepsOf, UNREAD } from '../settings/values.ts';
import { type Baseline, fingerprints } from './account-auto-sync.ts';

/** Makes a change that the next run must not publish: one that isn't the user's, or only for this computer. */
export function changeWithoutPublishing<Result>(profile: ProfileDocument, change: () => Result): Result {
  const before = profile.sync?.auto && profile.accounts;
  if (!before) return change();
  const known = fingerprints(before);
  const result = change();
  const { auto } = profile.sync ?? {};
  if (auto?.base) auto.base = followed(auto.base, known, fingerprints(profile.accounts));
  if (auto?.settingsBase && profile.accounts.length < before.length) {
    auto.settingsBase = withoutRemoved(auto.settingsBase, { ...profile, accounts: before }, profile);
  }
  return result;
}

type Hashes = Record<string, string>;

function followed({ local, remote }: Baseline, before: Hashes, after: Hashes): Baseline {
  const next = Object.entries(after).filter(([address]) => before[address] === local[address]);
  return { local: { ...local, ...Object.fromEntries(next) }, remote };
}

/** Forgets the settings of removed mailboxes, so that they don't count as deleted if the mailbox returns. */
function withoutRemoved(
  { local, remote }: Baseline,
  before: ProfileDocument,
  after: ProfileDocument,
): Baseline {
  const present = new Set(after.accounts.map(refFor));
  const removed = before.accounts.map(refFor).filter((ref) => !present.has(ref));
  const [had, has] = [valuesOf(before), valuesOf(after)];
  const isGone = (name: string) =>
    stepsOf(name).some((step) => removed.includes(step)) ||
    (had.has(name) && (has.get(name) ?? UNREAD) === UNREAD);
  const without = (hashes: Hashes) =>
    Object.fromEntries(Object.entries(hashes).filter(([name]) => !isGone(name)));
  return { local: without(local), remote: without(remote) };
}
