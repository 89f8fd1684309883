import type { ProfileDocument } from '../profile/profile-document.ts';
import { type Baseline, fingerprints } from './planner/account-auto-sync.ts';
import { captureSyncSettings } from './settings/sync-settings.ts';
import { copiedSettings, type SyncSettings } from './settings/synced-settings.ts';
import { type TravellingSettings, travellingSettings, unshared } from './travelling-settings.ts';

/**
 * Carries out a change that the program makes by itself. The next run must not take it for the user's: what was agreed on
 * with the server copy before still counts as agreed on.
 */
export function changeUnasked<Result>(profile: ProfileDocument, change: () => Result): Result {
  const { base, settingsBase } = profile.sync?.auto ?? {};
  if (!base && !settingsBase) return change();
  const accounts = fingerprints(profile.accounts);
  const before = comparedSettings(profile);
  const result = change();
  const auto = profile.sync?.auto;
  if (auto && base) auto.base = followed(base, accounts, fingerprints(profile.accounts));
  if (auto && settingsBase) {
    auto.settingsBase = followedSettings(settingsBase, before, comparedSettings(profile));
  }
  return result;
}

type Hashes = Record<string, string>;
type Compared = { settings: SyncSettings; travelling: TravellingSettings; hashes: Hashes };

function comparedSettings(profile: ProfileDocument): Compared {
  const settings = captureSyncSettings(profile);
  const travelling = travellingSettings(profile);
  return { settings, travelling, hashes: travelling.baseline(settings).local };
}

function followed({ local, remote }: Baseline, before: Hashes, after: Hashes): Baseline {
  const next = Object.entries(after).flatMap(([name, hash]) => {
    if (before[name] === local[name]) return [[name, hash]];
    // Nobody has changed it here since all devices shared it, and that stays so.
    return local[name] === unshared(before[name]) ? [[name, unshared(hash)]] : [];
  });
  return { local: { ...local, ...Object.fromEntries(next) }, remote };
}

/** With more or fewer mailboxes connected for all devices, another part of each setting is compared. */
function followedSettings(base: Baseline, before: Compared, after: Compared): Baseline {
  // What has only come under comparison now was never agreed on.
  const compared = Object.entries(after.hashes).filter(([name]) => name in before.hashes);
  const next = followed(base, before.hashes, Object.fromEntries(compared));
  const { size } = before.travelling.connected;
  if (after.travelling.connected.size > size) return withRemains(next, base, before, after);
  if (after.travelling.connected.size < size) return withUnshared(next, base, before, after);
  return next;
}

/** Less is compared: what was alike on both sides still is. */
function withRemains(
  next: Baseline,
  { local, remote }: Baseline,
  before: Compared,
  after: Compared,
): Baseline {
  const alike = Object.entries(before.settings).filter(([section]) => {
    const name = before.travelling.nameOf(section);
    return before.hashes[name] === local[name] && remote[name] === local[name];
  });
  const remains = after.travelling.baseline(Object.fromEntries(alike)).local;
  const present = Object.entries(after.hashes).filter(([name]) => name in remains);
  return {
    local: { ...next.local, ...Object.fromEntries(present) },
    remote: { ...next.remote, ...remains },
  };
}

/** More is compared, which all devices had alike in another way. */
function withUnshared(next: Baseline, { local }: Baseline, before: Compared, after: Compared): Baseline {
  const hashes = new Map(Object.entries(next.local));
  for (const section of Object.keys(copiedSettings)) {
    const former = before.travelling.nameOf(section);
    const name = after.travelling.nameOf(section);
    if (former === section) continue;
    if (before.hashes[former] === local[former]) hashes.set(name, unshared(after.hashes[name]));
    else hashes.delete(name);
  }
  return { ...next, local: Object.fromEntries(hashes) };
}
