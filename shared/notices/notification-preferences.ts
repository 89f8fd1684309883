export type NotificationPreferences = {
  accountIds: string[];
  quietEnabled: boolean;
  /** "HH:MM", local time. */
  quietStart: string;
  quietEnd: string;
  showPreview: boolean;
};
