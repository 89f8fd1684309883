import { useState } from 'react';
import type { AddressBook, AddressBookChange } from '../../shared/contacts/address-book.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import { addressBookErrorText, isBookConflict } from './address-book-error.ts';
import { type ContactChange, mutateWithContactRule } from './change-contact.ts';
import type { FolderChoice } from './contact-folder-rule.ts';
import type { OpenBook } from './open-book.ts';

/** Set when another device has changed the entry. `fresh` is its current version, or null if it was deleted. */
type Conflict<Entry> = { fresh?: Entry | null };

/** Changes one entry of the book and handles conflicts with other devices. */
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
    /** After a conflict, saving is disabled until the user has seen the current version. */
    waitsForFresh: conflict !== undefined && conflict.fresh === undefined,

    change: (change: AddressBookChange, notice: string) =>
      act(async () => {
        await apply(change);
        onDone(notice);
      }),

    /** `choice` is undefined if the user didn't change the contact's folder. */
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
