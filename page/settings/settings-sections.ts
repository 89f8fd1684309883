import type { ComponentType } from 'react';
import { GoogleCalendarSettings } from '../calendar/google/google-calendar-settings.tsx';
import { SyncSection } from '../sync/sync-section.tsx';
import type { SettingsTab } from '../workspace/dialog-requests.ts';
import type { SettingsSectionProps } from '../workspace/settings-section.ts';
import { AccountList } from './account-list.tsx';
import { AppearanceSettings } from './appearance-settings.tsx';

type SettingsSection = {
  tab: SettingsTab;
  label: string;
  Content: ComponentType<SettingsSectionProps>;
  /** Hidden in a plain browser, where the section would have nothing to set. */
  needsDesktop?: true;
};

/** The tabs of the settings in their order. A feature joins with its one line. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  { tab: 'sync', label: 'Синхронизация и резервная копия', Content: SyncSection, needsDesktop: true },
  { tab: 'accounts', label: 'Почтовые аккаунты', Content: AccountList },
  { tab: 'calendars', label: 'Календари', Content: GoogleCalendarSettings },
  { tab: 'appearance', label: 'Темы и оформление', Content: AppearanceSettings },
];
