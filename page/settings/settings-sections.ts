import type { ComponentType } from 'react';
import { GoogleCalendarSettings } from '../calendar/google/google-calendar-settings.tsx';
import { SyncSection } from '../sync/sync-section.tsx';
import type { SettingsTab } from '../workspace/dialog-requests.ts';
import { AccountList } from './account-list.tsx';
import { AppearanceSettings } from './appearance-settings.tsx';

export type OwnWork = { cancel: (() => void) | undefined };

export type SettingsSectionProps = {
  /** Whether the settings wait for an action. They run one at a time. */
  busy: boolean;
  run: (action: () => Promise<void>) => Promise<void>;
  /** Takes the failure of the last action away. */
  clearFailure: () => void;
  /** Closes the settings. */
  onClose: () => void;
  /** Tells of work that the section does by itself, and how the close of the settings ends it, if it can. */
  onOwnWork: (work: OwnWork | undefined) => void;
};

type SettingsSection = {
  tab: SettingsTab;
  label: string;
  Content: ComponentType<SettingsSectionProps>;
  /** Without one there is nothing to set here. */
  needsDesktop?: true;
};

/** The sections of the settings in the order of their tabs. A feature joins with its one line. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  { tab: 'sync', label: 'Синхронизация и резервная копия', Content: SyncSection, needsDesktop: true },
  { tab: 'accounts', label: 'Почтовые аккаунты', Content: AccountList },
  { tab: 'calendars', label: 'Календари', Content: GoogleCalendarSettings },
  { tab: 'appearance', label: 'Темы и оформление', Content: AppearanceSettings },
];
