import { BookUser } from 'lucide-react';
import { useRef } from 'react';
import { flushSync } from 'react-dom';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { MAX_SUBJECT_LENGTH } from '../../shared/compose/draft.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import type { ComposeDraftState } from './compose-draft.ts';
import type { ComposeSession } from './compose-session.ts';
import { RecipientInput } from './recipient-input.tsx';

type Props = {
  session: ComposeSession;
  accounts: readonly PublicMailAccount[];
  /** The saved sender names, by account id. */
  senderNames: Record<string, string>;
  suggestions: readonly string[] | undefined;
  disabled: boolean;
  isSenderFixed: boolean;
  showsCopies: boolean;
  /** True if the letter had a recipient from the start. Otherwise the focus goes to the recipients first. */
  isAddressed: boolean;
  onAccount: (accountId: string) => void;
  onToggleCopies: () => void;
  /** The button for the address book; undefined if there is none. */
  addressBook: { isOpen: boolean; disabled: boolean; toggle: () => void } | undefined;
};

/** The sender, the recipients and the subject. */
export function ComposeHeader(props: Props) {
  const { session, accounts, senderNames, suggestions, disabled, isSenderFixed } = props;
  const { showsCopies, isAddressed, addressBook } = props;
  const { draft } = session.get();
  const copyField = useRef<HTMLTextAreaElement>(null);
  const edit = (change: Partial<ComposeDraftState>) => session.edit(change);

  return (
    <div className="compose-header">
      <label>
        <span>От</span>
        <select
          aria-label="Отправить с аккаунта"
          required
          value={draft.accountId}
          disabled={disabled || isSenderFixed}
          onChange={({ target }) => props.onAccount(target.value)}
        >
          {accounts.map((account) => (
            <option key={account.id} value={account.id}>
              {senderName(account, senderNames)} &lt;{account.email}&gt;
            </option>
          ))}
        </select>
      </label>
      <div className="header-row" data-focus-first={!isAddressed || undefined}>
        <span>Кому</span>
        {/* The button is drawn after the field but comes before it in the tab order, so that Tab leads from the
            recipients straight to the subject. */}
        {addressBook && (
          <IconButton
            label="Выбрать получателей из адресной книги"
            pressed={addressBook.isOpen}
            disabled={addressBook.disabled}
            onClick={addressBook.toggle}
          >
            <BookUser />
          </IconButton>
        )}
        <button
          type="button"
          className="link-button"
          aria-expanded={showsCopies}
          onClick={() => {
            flushSync(props.onToggleCopies);
            copyField.current?.focus();
          }}
        >
          {showsCopies ? 'Скрыть копии' : 'Копия / скрытая'}
        </button>
        <RecipientInput
          label="Кому"
          name="to"
          placeholder="Адрес получателя, через запятую для нескольких"
          required
          value={draft.to}
          suggestions={suggestions}
          disabled={disabled}
          onChange={(to) => edit({ to })}
        />
      </div>
      {showsCopies && (
        <>
          <div className="header-row">
            <span>Копия</span>
            <RecipientInput
              ref={copyField}
              label="Копия"
              name="cc"
              placeholder="Необязательно"
              value={draft.cc}
              suggestions={suggestions}
              disabled={disabled}
              onChange={(cc) => edit({ cc })}
            />
          </div>
          <div className="header-row">
            <span>Скрытая</span>
            <RecipientInput
              label="Скрытая копия"
              name="bcc"
              placeholder="Необязательно"
              value={draft.bcc}
              suggestions={suggestions}
              disabled={disabled}
              onChange={(bcc) => edit({ bcc })}
            />
          </div>
        </>
      )}
      {!showsCopies && <HiddenCopies draft={draft} />}
      <label>
        <span>Тема</span>
        <input
          aria-label="Тема"
          placeholder="О чём ваше письмо?"
          maxLength={MAX_SUBJECT_LENGTH}
          autoComplete="off"
          value={draft.subject}
          disabled={disabled}
          onChange={({ target }) => edit({ subject: target.value })}
        />
      </label>
    </div>
  );
}

/** While the copy fields are collapsed, their addresses are shown as text, so that no recipient is overlooked. */
function HiddenCopies({ draft }: { draft: ComposeDraftState }) {
  const copies = [
    { label: 'Копия', addresses: draft.cc.trim() },
    { label: 'Скрытая', addresses: draft.bcc.trim() },
  ].filter(({ addresses }) => addresses !== '');
  return copies.map(({ label, addresses }) => (
    <div key={label} className="header-row">
      <span>{label}</span>
      <p className="copy-addresses">{addresses}</p>
    </div>
  ));
}

function senderName({ id, email, displayName }: PublicMailAccount, senderNames: Record<string, string>) {
  const name = Object.hasOwn(senderNames, id) ? senderNames[id] : displayName;
  return name || email.slice(0, email.lastIndexOf('@'));
}
