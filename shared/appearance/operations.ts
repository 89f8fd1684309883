import { operation } from '../bridge/operation.ts';
import type { AppearancePreferences } from './appearance.ts';

export const appearanceOperations = {
  /** With `initialize`, only a profile without an appearance takes it. Returns the stored appearance. */
  setAppearance: operation<
    { preferences: Partial<AppearancePreferences>; initialize?: boolean },
    AppearancePreferences
  >(),
};
