import {
  type AppearancePreferences,
  customAppearance,
  DEFAULT_APPEARANCE,
  normalizeAppearance,
  normalizeAppearancePatch,
} from '../../shared/appearance/appearance.ts';
import { isRecord } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { settingsOwner } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    appearance?: AppearancePreferences;
    /** What the devices of one sync user share; each belongs to the user it names. */
    sharedPortableAppearance?: PortableAppearance;
  }
}

/** The part of the appearance that one sync user's devices share. */
type PortableAppearance = {
  ownerId: string;
  preferences: Partial<AppearancePreferences>;
  /** The devices have compared their settings once; from then on these are in force. */
  migrated: boolean;
};

/** The appearance that the program shows; undefined when none was ever chosen. */
export function effectiveAppearance(profile: ProfileDocument): AppearancePreferences | undefined {
  const shared = portableAppearance(profile);
  const own = normalizeAppearance(profile.appearance);
  const patch = shared?.migrated ? normalizeAppearancePatch(shared.preferences) : {};
  return own || Object.keys(patch).length > 0 ? { ...DEFAULT_APPEARANCE, ...own, ...patch } : undefined;
}

/** With `initialize` the page hands over what it showed so far: that never replaces a choice made before. */
export function writePortableAppearance(
  profile: ProfileDocument,
  preferences: unknown,
  initialize = false,
): AppearancePreferences {
  const inForce = effectiveAppearance(profile);
  if (initialize && inForce) return inForce;
  const patch = initialize ? customAppearance(preferences) : normalizeAppearancePatch(preferences);
  if (Object.keys(patch).length === 0) return inForce ?? { ...DEFAULT_APPEARANCE };

  const appearance = { ...DEFAULT_APPEARANCE, ...inForce, ...patch };
  const shared = portableAppearance(profile);
  profile.appearance = appearance;
  if (shared && (!initialize || shared.migrated)) {
    profile.sharedPortableAppearance = { ...shared, preferences: { ...shared.preferences, ...patch } };
  }
  return appearance;
}

/** What the devices of the present user share; undefined when the profile belongs to nobody. */
export function portableAppearance(profile: ProfileDocument): PortableAppearance | undefined {
  const ownerId = settingsOwner(profile);
  if (!ownerId) return undefined;
  const stored = profile.sharedPortableAppearance;
  return isRecord(stored) && stored.ownerId === ownerId
    ? stored
    : { ownerId, preferences: {}, migrated: false };
}
