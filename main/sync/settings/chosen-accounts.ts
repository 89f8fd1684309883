import {
  notificationPreferences as cleanPreferences,
  type NotificationPreferences,
} from '../../../shared/notices/notification-preferences.ts';
import {
  accountsOf,
  type ProfilePlace,
  type SharedSetting,
  type SyncedSetting,
  translateIds,
  withOtherEntries,
} from './setting-contract.ts';
import { fieldsOf, members } from './three-way.ts';

export const railFavoriteAccounts: SharedSetting<string[]> = {
  label: 'Избранные аккаунты',
  keys: ['railFavoriteAccounts'],
  empty: [],
  read: translateIds,
  merge: members,
  write: (stored, incoming, { profile, isOther }) =>
    withOtherEntries(stored as string[], incoming, isOther, !profile),
};

const { accountIds: _, ...DEFAULTS } = cleanPreferences({}, []);

/** The accounts that announce their mail, and when and how. */
export const notificationPreferences: SyncedSetting<Partial<NotificationPreferences>> = {
  label: 'Уведомления',
  empty: {},
  read(stored, mailboxes) {
    const preferences = cleanPreferences(stored, accountsOf(mailboxes));
    return { ...preferences, accountIds: translateIds(preferences.accountIds, mailboxes) };
  },
  merge: (versions, terms) => mergePreferences(versions, terms) ?? versions.own,
  write(stored, incoming, { profile, isOther }: ProfilePlace) {
    const { accountIds } = cleanPreferences(stored, profile.accounts);
    return { ...incoming, accountIds: withOtherEntries(accountIds, incoming.accountIds ?? [], isOther) };
  },
};

const mergePreferences = fieldsOf<Partial<NotificationPreferences>>({ accountIds: members }, DEFAULTS);
