import {
  type AppearancePreferences,
  customAppearance,
  DEFAULT_APPEARANCE,
  normalizeAppearance,
  normalizeAppearancePatch,
} from '../../shared/appearance/appearance.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    appearance?: AppearancePreferences;
  }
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
  const inForce = normalizeAppearance(profile.appearance);
  if (initialize && inForce) return inForce;
  const patch = initialize ? customAppearance(preferences) : normalizeAppearancePatch(preferences);
  if (Object.keys(patch).length === 0) return inForce ?? { ...DEFAULT_APPEARANCE };
  profile.appearance = { ...DEFAULT_APPEARANCE, ...inForce, ...patch };
  return profile.appearance;
}
