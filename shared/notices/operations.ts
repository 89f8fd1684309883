import { operation } from '../bridge/operation.ts';
import type { NotificationPreferences } from './notification-preferences.ts';

export const noticeOperations = {
  getNotificationPreferences: operation<void, NotificationPreferences>(),
  setNotificationPreferences: operation<NotificationPreferences, NotificationPreferences>(),
};
