import { isQuietTime, type NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { followTimeZone } from '../kit/system/system-time-zone.ts';

/** Quiet hours use the computer's present time zone. */
export function isQuietNow(preferences: NotificationPreferences, now = new Date()): boolean {
  followTimeZone();
  return isQuietTime(preferences, now);
}
