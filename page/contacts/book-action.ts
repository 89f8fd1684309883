import { useState } from 'react';
import type { AddressBook, AddressBookChange } from '../../shared/contacts/address-book.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { useSingleAction } from '../kit/single-action.ts';
import { addressBookErrorText, isBookConflict } from './address-book-error.ts';
import { type ContactChange, mutateWithContactRule } from './change-contact.ts';
import type { FolderChoice } from './contact-folder-rule.ts';
import type { OpenBook } from './open-book.ts';

/** Another device changed the entry too. `fresh` is how it stands there now; null when it was deleted. */
type Conflict<Entry> = { fresh?: Entry | null };

/** What a dialog does to one entry of the book, and what to do when another device was there before. */
export function useBookAction<Entry>(
  { setBook, rules, onDone }: OpenBook,
  find: (book: AddressBook) => Entry | undefined,
  describe = addressBookErrorText,
) {
  const { busy, failure, setFailure, run } = useSingleAction();
  const [conflict, setConflict] = useState<Conflict<Entry>>();

  const act = (action: () => Promise<void>) =>
    run(async () => {
      try {
        await action();
      } catch (error) {
        if (isBookConflict(error) || (error instanceof Error && isBookConflict(error.cause))) setConflict({});
        throw new Error(describe(error), { cause: error });
      }
    });

  async function apply(change: AddressBookChange): Promise<void> {
    setBook(await requireDesktopBridge().mutateAddressBook(change));
  }

  return {
    busy,
    failure,
    setFailure,
    conflict,
    /** Nothing is sent again before the user has seen what it would replace. */
    waitsForFresh: conflict !== undefined && conflict.fresh === undefined,

    change: (change: AddressBookChange, notice: string) =>
      act(async () => {
        await apply(change);
        onDone(notice);
      }),

    /** `choice` is absent when the user left the contact's folder alone. */
    changeContact: (
      prepare: () => ContactChange,
      choice: FolderChoice | undefined,
      notice: string,
      formerId?: string,
    ) =>
      act(async () => {
        await mutateWithContactRule(prepare(), choice, {
          bridge: requireDesktopBridge(),
          shownRules: rules.value,
          onRules: rules.set,
          reloadRules: rules.reload,
          formerId,
          apply,
        });
        onDone(notice);
      }),

    loadFresh: (onFresh?: (fresh: Entry | null, book: AddressBook) => void) =>
      act(async () => {
        const book = await requireDesktopBridge().getAddressBook(undefined);
        setBook(book);
        const fresh = find(book) ?? null;
        setConflict({ fresh });
        onFresh?.(fresh, book);
      }),
  };
}
