import {
  type AppearancePreferences,
  customAppearance,
  DEFAULT_APPEARANCE,
  normalizeAppearance,
  normalizeAppearancePatch,
} from '../../../shared/appearance/appearance.ts';
import { portableAppearance } from '../../settings/portable-appearance.ts';
import { type SharedSetting, withoutUnread } from './setting-contract.ts';
import { fieldsOf } from './three-way.ts';

type Appearance = Partial<AppearancePreferences>;

/** The shared document contains only chosen fields, the server copy all fields. */
export const appearance: SharedSetting<Appearance> = {
  label: 'Тема и оформление',
  keys: ['sharedPortableAppearance', 'appearance'],
  empty: {},
  read: (stored, { isShared }) =>
    isShared ? normalizeAppearancePatch(stored) : withoutUnread(normalizeAppearance(stored) ?? {}, stored),
  own(profile) {
    const shared = portableAppearance(profile);
    const patch = normalizeAppearancePatch(shared?.preferences);
    return shared?.migrated ? patch : { ...customAppearance(profile.appearance), ...patch };
  },
  merge: (versions, terms) => normalizeAppearancePatch(fieldsOf<Appearance>()(versions, terms)),
  withoutOld(own, { base, theirs }, profile) {
    const shared = portableAppearance(profile);
    if (shared?.migrated) return own;
    const isKept = (field: string) =>
      field in (shared?.preferences ?? {}) || field in base || !(field in theirs);
    return Object.fromEntries(Object.entries(own).filter(([field]) => isKept(field)));
  },
  write: (_, incoming) => incoming,
  keep(profile, preferences) {
    profile.sharedPortableAppearance = { ownerId: profile.sync?.userId ?? '', preferences, migrated: true };
    if (Object.keys(preferences).length === 0) return;
    const own = normalizeAppearance(profile.appearance) ?? DEFAULT_APPEARANCE;
    profile.appearance = { ...own, ...preferences };
  },
};
