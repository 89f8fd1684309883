import type { ProfileDocument } from '../profile/profile-document.ts';
import { type Baseline, fingerprints } from './planner/account-auto-sync.ts';
import { captureSyncSettings } from './settings/sync-settings.ts';
import { travellingSettings } from './travelling-settings.ts';

/**
 * Carries out a change that the program makes by itself. The next run must not take it for the user's: what was agreed on
 * with the server copy before still counts as agreed on.
 */
export function changeUnasked<Result>(profile: ProfileDocument, change: () => Result): Result {
  const { base, settingsBase } = profile.sync?.auto ?? {};
  if (!base && !settingsBase) return change();
  const before = hashesOf(profile);
  const travelling = travellingSettings(profile);
  const alike = Object.entries(captureSyncSettings(profile)).filter(([section]) => {
    const name = travelling.nameOf(section);
    const agreed = settingsBase?.local[name];
    return before.settings[name] === agreed && settingsBase?.remote[name] === agreed;
  });
  const result = change();
  const after = hashesOf(profile);
  const auto = profile.sync?.auto;
  if (auto && base) auto.base = followed(base, before.accounts, after.accounts);
  // What has only come under comparison now was never agreed on.
  const compared = Object.entries(after.settings).filter(([name]) => name in before.settings);
  if (auto && settingsBase) {
    const { local, remote } = followed(settingsBase, before.settings, Object.fromEntries(compared));
    // With another mailbox connected for all devices less of a setting is compared. What was alike on both sides still is.
    const now = travellingSettings(profile);
    const isLess = now.connected.size > travelling.connected.size;
    const remains = isLess ? now.baseline(Object.fromEntries(alike)).local : {};
    const present = Object.entries(after.settings).filter(([name]) => name in remains);
    auto.settingsBase = {
      local: { ...local, ...Object.fromEntries(present) },
      remote: { ...remote, ...remains },
    };
  }
  return result;
}

type Hashes = Record<string, string>;

function hashesOf(profile: ProfileDocument): { accounts: Hashes; settings: Hashes } {
  return {
    accounts: fingerprints(profile.accounts),
    settings: travellingSettings(profile).baseline(captureSyncSettings(profile)).local,
  };
}

function followed({ local, remote }: Baseline, before: Hashes, after: Hashes): Baseline {
  const next = Object.entries(after).filter(([name]) => before[name] === local[name]);
  return { local: { ...local, ...Object.fromEntries(next) }, remote };
}
