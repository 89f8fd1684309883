export type AddressBookContact = { id: string; name: string; email: string };
export type AddressBookGroup = { id: string; name: string; contactIds: string[] };
/** The contacts that all devices of one sync user share. */
export type AddressBook = { contacts: AddressBookContact[]; groups: AddressBookGroup[] };

/** `base` is the entry as it was when editing began; null for a new one. */
export type AddressBookChange = { syncOwner: string } & (
  | { kind: 'save-contact'; contact: AddressBookContact; base: AddressBookContact | null }
  | { kind: 'delete-contact'; base: AddressBookContact }
  | { kind: 'save-group'; group: AddressBookGroup; base: AddressBookGroup | null }
  | { kind: 'delete-group'; base: AddressBookGroup }
);

export type ContactFields = Pick<AddressBookContact, 'name' | 'email'>;
export type AddressBookImportResult = { book: AddressBook; added: number; duplicates: number };

/** Contacts found in a file or at a provider, before the user takes them over. */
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
