import { AlarmClock, Bell, BookUser, Calendar, Clock, ListFilter, Settings, WifiOff } from 'lucide-react';
import { needsLook } from '../../shared/compose/scheduled-mail.ts';
import type { ScreenEntry } from '../workspace/screen-entry.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import type { WorkspaceView } from '../workspace/workspace-view.ts';

const connected = (_: WorkspaceState, { desktop, accounts }: WorkspaceView) => desktop && accounts.length > 0;

/** The buttons below the accounts. An entry appears once its dialog stands in `dialogs.tsx`. */
export const RAIL_SCREENS: ScreenEntry[] = [
  {
    key: 'notificationSettings',
    label: 'Уведомления',
    icon: Bell,
    offered: connected,
    open: ({ openModal }) => openModal('notificationSettings', {}),
  },
  {
    key: 'rules',
    label: 'Правила почты',
    icon: ListFilter,
    offered: connected,
    open: ({ openModal }) => openModal('rules', {}),
  },
  {
    key: 'settings',
    label: 'Настройки',
    icon: Settings,
    offered: () => true,
    open: ({ openSettings }) => openSettings('accounts'),
  },
  {
    key: 'addressBook',
    label: 'Адресная книга',
    icon: BookUser,
    offered: (_, view) => view.addressBookAvailable,
    open: ({ openAddressBook }) => openAddressBook(),
    afterStart: true,
  },
];

/** The buttons below the folders. */
export const FOLDER_SCREENS: ScreenEntry[] = [
  {
    key: 'calendar',
    label: 'Календарь',
    icon: Calendar,
    offered: (_, { desktop }) => desktop,
    open: ({ openModal }) => openModal('calendar', {}),
  },
  {
    key: 'offline',
    label: 'Офлайн-письма',
    icon: WifiOff,
    offered: ({ snapshot }) => snapshot.offlineReading,
    open: ({ openModal }) => openModal('offline', {}),
  },
  {
    key: 'scheduled',
    label: 'Запланировано',
    icon: Clock,
    offered: connected,
    open: ({ openModal }) => openModal('scheduled', {}),
    trouble: ({ snapshot }) =>
      snapshot.scheduledMail.some(needsLook)
        ? 'Есть письма, которые не ушли вовремя или ушли не всем'
        : undefined,
  },
  {
    key: 'mailReminders',
    label: 'Напоминания',
    icon: AlarmClock,
    offered: (_, { reminderOwners }) => reminderOwners.length > 0,
    open: ({ openModal }) => openModal('mailReminders', {}),
  },
];
