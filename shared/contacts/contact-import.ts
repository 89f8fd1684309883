import type { ContactFields } from './contact-fields.ts';

/** Contacts found in a file or at a provider, before the user imports them. */
export type ContactImportPreview = {
  contacts: ContactFields[];
  skipped: number;
  duplicates: number;
  /** Only for a file. */
  format?: 'csv' | 'vcard';
};
export type ContactProvider = 'google' | 'microsoft';
export type ContactProviderImportAttempt =
  | { status: 'pending' | 'denied' | 'expired'; preview?: undefined }
  | { status: 'ready'; preview: ContactImportPreview };
