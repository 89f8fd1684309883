/** The features of the sync service for connecting mailboxes on all devices. */
export type CloudMailCapabilities = {
  providers: string[];
  discovery?: 'pending' | 'unavailable';
  imapDomains?: string[];
  personalImap?: boolean;
  mailReminders?: boolean;
  mailTranslation?: { languages: string[] };
  outlookWorkEnabled?: boolean;
};
