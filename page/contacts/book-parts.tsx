/*
 * Draws the address book's loading state, its tabs and its conflicts with other devices. The
 * components hold no state: the props decide what appears, and clicks go back to the owner through
 * callbacks.
 */
import type { AddressBook } from '../../shared/contacts/address-book.ts';
import { ChoiceGroup } from '../kit/controls/choice-group.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { type AddressBookEntry, type AddressBookTab, memberAddresses } from './book-entries.ts';
import { BookEntry } from './book-entry.tsx';
import type { LoadFailure } from './open-book.ts';

type LoadStateProps = {
  failure: LoadFailure | undefined;
  onRetry: () => void;
  onUnlock?: ((retry: () => void) => void) | undefined;
};

/** Shown until the book is loaded. */
export function AddressBookLoadState({ failure, onRetry, onUnlock }: LoadStateProps) {
  if (!failure) return <ProgressLine>Открываем адресную книгу…</ProgressLine>;
  // A locked book needs access first, so the button hands `onRetry` to `onUnlock` instead of
  // calling it. Without `onUnlock`, even a locked book gets the plain retry button.
  const opensSettings = failure.locked && onUnlock;
  return (
    <>
      <InlineError>{failure.message}</InlineError>
      <button
        type="button"
        className="link-button"
        onClick={opensSettings ? () => onUnlock(onRetry) : onRetry}
      >
        {opensSettings ? 'Открыть настройки доступа' : 'Повторить'}
      </button>
    </>
  );
}

type TabsProps = { tab: AddressBookTab; setTab: (tab: AddressBookTab) => void };

export function AddressBookTabs({ tab, setTab }: TabsProps) {
  return (
    <ChoiceGroup
      label="Раздел адресной книги"
      choices={[
        { value: 'contacts', label: 'Контакты' },
        { value: 'groups', label: 'Группы' },
      ]}
      value={tab}
      disabled={false}
      onChange={setTab}
    />
  );
}

type ConflictProps = {
  book: AddressBook;
  /** Undefined until it is loaded; null if another device has deleted the entry. */
  fresh: AddressBookEntry | null | undefined;
  busy: boolean;
  onShow: () => void;
};

/** Shows the version that another device has saved. */
export function ConflictPanel({ book, fresh, busy, onShow }: ConflictProps) {
  // Null must not end up here: it means that the entry was deleted, and a check for any falsy
  // value would offer to load it again and again.
  if (fresh === undefined) {
    return (
      <button
        type="button"
        className="link-button conflict-button"
        data-focus-first
        disabled={busy}
        onClick={onShow}
      >
        Показать свежую версию
      </button>
    );
  }
  return (
    // The panel takes the focus, so that the next Enter neither saves nor discards what was typed.
    <section ref={focusPanel} tabIndex={-1} className="panel">
      {fresh ? (
        <>
          <p className="note">Сохранённая сейчас запись</p>
          <ul className="entries">
            <BookEntry entry={fresh} />
          </ul>
          {fresh.kind === 'group' && fresh.value.contactIds.length > 0 && (
            <p className="note fresh-members">{memberAddresses(book, fresh.value).join(', ')}</p>
          )}
        </>
      ) : (
        <p>Эта запись удалена на другом устройстве.</p>
      )}
    </section>
  );
}

/**
 * Kept outside the component, so that the ref is the same function on each render. React calls a
 * new ref function again after rendering, which would pull the focus back to the panel while the
 * user types. React may also pass null when the panel is removed, hence the optional call.
 */
const focusPanel = (panel: HTMLElement | null) => panel?.focus({ focusVisible: false });
