import {
  notificationPreferences as cleanPreferences,
  type NotificationPreferences,
} from '../../../shared/notices/notification-preferences.ts';
import {
  accountsOf,
  type SharedSetting,
  type SyncedSetting,
  translateIds,
  withoutUnread,
} from './setting-contract.ts';
import { fieldsOf, members } from './three-way.ts';

export const railFavoriteAccounts: SharedSetting<string[]> = {
  label: 'Избранные аккаунты',
  keys: ['railFavoriteAccounts'],
  empty: [],
  read: translateIds,
  merge: members,
  write: (stored, incoming, { isOther }) => [...incoming, ...(stored as string[]).filter(isOther)],
};

const { accountIds: _, ...DEFAULTS } = cleanPreferences({}, []);

export const notificationPreferences: SyncedSetting<Partial<NotificationPreferences>> = {
  label: 'Уведомления',
  empty: {},
  read(stored, mailboxes) {
    const preferences = cleanPreferences(stored, accountsOf(mailboxes));
    return {
      ...withoutUnread(preferences, stored),
      accountIds: translateIds(preferences.accountIds, mailboxes),
    };
  },
  merge: (versions, terms) => mergePreferences(versions, terms) ?? versions.own,
  write(stored, incoming, { profile, isOther }) {
    const { accountIds } = cleanPreferences(stored, profile.accounts);
    return { ...incoming, accountIds: [...(incoming.accountIds ?? []), ...accountIds.filter(isOther)] };
  },
};

const mergePreferences = fieldsOf<Partial<NotificationPreferences>>({ accountIds: members }, DEFAULTS);
