export const THEMES = ['cosmos', 'dark', 'classic', 'light', 'gray'] as const;
export const ACCENTS = ['blue', 'yellow', 'red', 'orange', 'green', 'purple', 'pink', 'slate'] as const;

/** The part of the appearance that travels between devices; the interface scale stays on each. */
export type AppearancePreferences = {
  theme: (typeof THEMES)[number];
  accent: (typeof ACCENTS)[number];
  followSystem: boolean;
  focus: boolean;
  brightCalendar: boolean;
  messageListView: 'regular' | 'compact';
  railUnreadIndicator: 'count' | 'dot' | 'off';
};
