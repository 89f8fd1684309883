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
    /** Belongs to the sync user named in it. */
    sharedPortableAppearance?: PortableAppearance;
  }
}

/** The appearance settings shared by the devices of one sync user. */
type PortableAppearance = {
  ownerId: string;
  preferences: Partial<AppearancePreferences>;
  /** Set after the devices have merged their settings once. Only then do these apply. */
  migrated: boolean;
};

/** The appearance in use; undefined if none was ever chosen. */
export function effectiveAppearance(profile: ProfileDocument): AppearancePreferences | undefined {
  const shared = portableAppearance(profile);
  const own = normalizeAppearance(profile.appearance);
  const patch = shared?.migrated ? normalizeAppearancePatch(shared.preferences) : {};
  return own || Object.keys(patch).length > 0 ? { ...DEFAULT_APPEARANCE, ...own, ...patch } : undefined;
}

/**
 * Changes the appearance settings. With `initialize` the page passes on its earlier settings, which never replace an
 * existing choice.
 */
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

/** The shared appearance of the present user; undefined if the profile has no user. */
export function portableAppearance(profile: ProfileDocument): PortableAppearance | undefined {
  const ownerId = settingsOwner(profile);
  if (!ownerId) return undefined;
  const stored = profile.sharedPortableAppearance;
  return isRecord(stored) && stored.ownerId === ownerId
    ? stored
    : { ownerId, preferences: {}, migrated: false };
}
