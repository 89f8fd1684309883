/*
 * Lists the address book calls with their input and result types. An import from a provider is
 * started first and then queried by its id until it is ready or has failed; the preview's contacts
 * have the form that `importAddressBookContacts` takes.
 */
import { operation } from '../bridge/operation.ts';
import type { AddressBook, AddressBookChange, AddressBookImportResult } from './address-book.ts';
import type { ContactFields } from './contact-fields.ts';
import type { ContactProvider, ContactProviderImportAttempt } from './contact-import.ts';

/**
 * Names a started import by its id together with the sync user it belongs to.
 */
type ImportAttempt = { syncOwner: string; id: string };

export const contactOperations = {
  getAddressBook: operation<{ syncOwner: string } | undefined, AddressBook>(),
  mutateAddressBook: operation<AddressBookChange, AddressBook>(),
  importAddressBookContacts: operation<
    { syncOwner: string; contacts: ContactFields[] },
    AddressBookImportResult
  >(),
  getAddressBookImportProviders: operation<void, { providers: ContactProvider[] }>(),
  startAddressBookProviderImport: operation<
    { syncOwner: string; provider: ContactProvider },
    { id: string; expiresAt: number }
  >(),
  getAddressBookProviderImport: operation<ImportAttempt, ContactProviderImportAttempt>(),
  cancelAddressBookProviderImport: operation<ImportAttempt, void>(),
};
