import { isRecord } from '../records.ts';
import { matches } from '../text.ts';
import { UserError } from '../user-error.ts';

export type NotificationPreferences = {
  accountIds: string[];
  quietEnabled: boolean;
  /** "HH:MM", local time. */
  quietStart: string;
  quietEnd: string;
  showPreview: boolean;
};

type Accounts = readonly { id: string }[];

/** Reads stored preferences; invalid values are replaced by defaults. */
export function notificationPreferences(value: unknown, accounts: Accounts): NotificationPreferences {
  const source = isRecord(value) ? value : {};
  const chosen = new Set<unknown>(Array.isArray(source.accountIds) ? source.accountIds : []);
  const known = new Set<unknown>(accounts.map(({ id }) => id));
  return {
    accountIds: [...chosen].filter((id) => known.has(id)) as string[],
    quietEnabled: source.quietEnabled === true,
    quietStart: isTime(source.quietStart) ? source.quietStart : '22:00',
    quietEnd: isTime(source.quietEnd) ? source.quietEnd : '08:00',
    showPreview: source.showPreview === true,
  };
}

/** Checks preferences that the user saves; throws if a value would otherwise be changed silently. */
export function checkNotificationPreferences(value: unknown, accounts: Accounts): NotificationPreferences {
  const source = isRecord(value) ? value : {};
  const { accountIds, quietEnabled, quietStart, quietEnd } = source;
  const isSound =
    Array.isArray(accountIds) &&
    accountIds.length <= accounts.length &&
    accountIds.every((id) => typeof id === 'string') &&
    isTime(quietStart) &&
    isTime(quietEnd) &&
    !(quietEnabled === true && quietStart === quietEnd);
  if (!isSound) throw new UserError('Проверьте аккаунты и время начала и окончания тихих часов.');
  return notificationPreferences(source, accounts);
}

/** Returns whether a time lies in the quiet hours, which end just before `quietEnd` and may cross midnight. */
export function isQuietTime({ quietEnabled, quietStart, quietEnd }: NotificationPreferences, date: Date) {
  if (!quietEnabled) return false;
  const twoDigits = (part: number) => String(part).padStart(2, '0');
  const time = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  return quietStart <= quietEnd
    ? quietStart <= time && time < quietEnd
    : time >= quietStart || time < quietEnd;
}

function isTime(value: unknown): value is string {
  return matches(value, /^(?:[01]\d|2[0-3]):[0-5]\d$/);
}
