import type { AddressBook } from '../../shared/contacts/address-book.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { type Loaded, useLoaded } from '../kit/loaded.ts';
import { addressBookErrorText, upperFailureCode } from './address-book-error.ts';

export type LoadFailure = { message: string; locked: boolean };

/** The book as it was read last, or as the last change left it. */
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

/** The mail rules, among them those for the folders of contacts. */
export const useContactRules = (): Loaded<MailRule[]> =>
  useLoaded(async () => requireDesktopBridge().getMailRules());

/** What the dialogs over the open book work with. */
export type OpenBook = {
  syncOwner: string;
  book: AddressBook;
  setBook: (book: AddressBook) => void;
  rules: Loaded<MailRule[]>;
  /** The change is made: closes the dialog and says so below the list. */
  onDone: (notice: string) => void;
  onClose: () => void;
};
