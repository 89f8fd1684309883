import type { AddressBook } from '../../shared/contacts/address-book.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { type Loaded, useLoaded } from '../kit/state/loaded.ts';
import { addressBookErrorText, upperFailureCode } from './address-book-error.ts';

export type LoadFailure = { message: string; locked: boolean };

/** The address book with the latest changes. */
export function useAddressBook() {
  const { value, failure, set, reload } = useLoaded(async () =>
    requireDesktopBridge().getAddressBook(undefined),
  );
  return {
    book: value,
    setBook: set,
    failure: failure === undefined ? undefined : loadFailure(failure),
    reload,
  };
}

const loadFailure = (failure: unknown): LoadFailure => ({
  message: addressBookErrorText(failure),
  locked: upperFailureCode(failure) === 'ADDRESS_BOOK_LOCKED',
});

/** All mail rules, which include those for contacts' folders. */
export const useContactRules = (): Loaded<MailRule[]> =>
  useLoaded(async () => requireDesktopBridge().getMailRules());

/** The parts of the open book that its dialogs need. */
export type OpenBook = {
  syncOwner: string;
  book: AddressBook;
  setBook: (book: AddressBook) => void;
  rules: Loaded<MailRule[]>;
  /** Closes the dialog and shows a notice below the list. */
  onDone: (notice: string) => void;
  onClose: () => void;
};
