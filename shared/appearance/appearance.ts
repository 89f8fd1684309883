import { isRecord } from '../records.ts';

const THEMES = ['cosmos', 'dark', 'classic', 'light', 'gray'] as const;
const ACCENTS = ['blue', 'yellow', 'red', 'orange', 'green', 'purple', 'pink', 'slate'] as const;

/** The part of the appearance that is synced between devices. The interface scale stays on each device. */
export type AppearancePreferences = {
  theme: (typeof THEMES)[number];
  accent: (typeof ACCENTS)[number];
  followSystem: boolean;
  focus: boolean;
  brightCalendar: boolean;
  messageListView: 'regular' | 'compact';
  railUnreadIndicator: 'count' | 'dot' | 'off';
};

export const DEFAULT_APPEARANCE: Readonly<AppearancePreferences> = {
  theme: 'light',
  accent: 'blue',
  followSystem: false,
  focus: false,
  brightCalendar: false,
  messageListView: 'regular',
  railUnreadIndicator: 'count',
};

const CHOICES: Record<keyof AppearancePreferences, readonly unknown[]> = {
  theme: THEMES,
  accent: ACCENTS,
  followSystem: [true, false],
  focus: [true, false],
  brightCalendar: [true, false],
  messageListView: ['regular', 'compact'],
  railUnreadIndicator: ['count', 'dot', 'off'],
};
const FIELDS = Object.keys(DEFAULT_APPEARANCE) as (keyof AppearancePreferences)[];

/** Returns every field, with defaults filled in; undefined if the value is no record. */
export function normalizeAppearance(value: unknown): AppearancePreferences | undefined {
  return isRecord(value) ? { ...DEFAULT_APPEARANCE, ...normalizeAppearancePatch(value) } : undefined;
}

/** Returns only the fields with valid values. */
export function normalizeAppearancePatch(value: unknown): Partial<AppearancePreferences> {
  if (!isRecord(value)) return {};
  const given = FIELDS.filter(
    (field) => Object.hasOwn(value, field) && CHOICES[field].includes(value[field]),
  );
  return Object.fromEntries(given.map((field) => [field, value[field]]));
}

/** Returns the fields that differ from the defaults. */
export function customAppearance(value: unknown): Partial<AppearancePreferences> {
  const chosen = Object.entries(normalizeAppearancePatch(value));
  return Object.fromEntries(
    chosen.filter(([field, choice]) => choice !== DEFAULT_APPEARANCE[field as keyof AppearancePreferences]),
  );
}
