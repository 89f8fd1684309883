import type { JsonRecord } from '../../shared/records.ts';
import { sameJson } from '../kit/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { accountRefs } from '../settings/mailbox-scope.ts';
import { type Baseline, fingerprints } from './planner/account-auto-sync.ts';
import { captureSyncSettings } from './settings/sync-settings.ts';
import { copiedSettings, type SyncSettings, sharedSettings } from './settings/synced-settings.ts';
import { projectNative, projectRemote } from './shared-settings/projections.ts';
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
type Compared = {
  settings: SyncSettings;
  travelling: TravellingSettings;
  hashes: Hashes;
  /** Settings of connected mailboxes that were changed here and haven't reached the other devices. */
  unsent: readonly object[];
};

function comparedSettings(profile: ProfileDocument): Compared {
  const settings = captureSyncSettings(profile);
  const travelling = travellingSettings(profile);
  return {
    settings,
    travelling,
    hashes: travelling.baseline(settings).local,
    unsent: unsentSettings(profile),
  };
}

function unsentSettings(profile: ProfileDocument): object[] {
  const { sync, workspaceSync } = profile;
  if (!workspaceSync || workspaceSync.ownerId !== sync?.userId) return [];
  const localGroupIds = new Set(workspaceSync.localGroupIds);
  const refs = accountRefs(profile);
  try {
    const own: JsonRecord = projectNative(profile, { refs, localGroupIds });
    const agreed: JsonRecord = projectRemote(workspaceSync.applied, new Set(refs.values()));
    return Object.entries(sharedSettings).flatMap(([name, setting]) =>
      sameJson(own[name], agreed[name]) ? [] : [setting],
    );
  } catch {
    // Damaged settings are told by the run that shares them.
    return [];
  }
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
  for (const [section, setting] of Object.entries(copiedSettings)) {
    const former = before.travelling.nameOf(section);
    const name = after.travelling.nameOf(section);
    if (former === section) continue;
    const hash = before.hashes[former];
    const isAsAgreed = local[former] === hash || local[former] === unshared(hash);
    const isUntouched = isAsAgreed && !before.unsent.includes(setting);
    if (isUntouched) hashes.set(name, unshared(after.hashes[name]));
    else hashes.delete(name);
  }
  return { ...next, local: Object.fromEntries(hashes) };
}
