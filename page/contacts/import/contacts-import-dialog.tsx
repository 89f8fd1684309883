import { FileText, FileUp } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import type { AddressBook, AddressBookImportResult } from '../../../shared/contacts/address-book.ts';
import type { ContactFields } from '../../../shared/contacts/contact-fields.ts';
import type { ContactProvider } from '../../../shared/contacts/contact-import.ts';
import { withoutDirectionMarks } from '../../../shared/text.ts';
import { PROVIDER_GRID } from '../../accounts/provider-presets.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { ProgressLine } from '../../kit/controls/progress-line.tsx';
import { LongList } from '../../kit/lists/long-list.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { BookEntry } from '../book-entry.tsx';
import {
  ContactsImport,
  type ContactsImportState,
  type FoundContacts,
  newContacts,
} from './contacts-import.ts';
import { CONTACT_PROVIDER_LABELS } from './provider-texts.ts';
import '../../accounts/account-forms.css';

type Props = {
  syncOwner: string;
  book: AddressBook;
  onClose: () => void;
  onRefresh: (book: AddressBook) => void;
  onSaved: (result: AddressBookImportResult) => void;
};

const NO_CONTACTS: ContactFields[] = [];

/** Shows the contacts found in a file or at a mail provider, and adds the selected ones. */
export function ContactsImportDialog({ syncOwner, book, onClose, onRefresh, onSaved }: Props) {
  const [importing] = useState(
    () => new ContactsImport({ bridge: requireDesktopBridge, syncOwner, onRefresh, onSaved }),
  );
  const state = useSyncExternalStore(importing.subscribe, importing.get);
  const { operation, waitingFor, found, shownCount, conflict, error } = state;
  const isBusy = operation !== undefined || waitingFor !== undefined;
  const fresh = useMemo(() => (found ? newContacts(found.preview, book) : NO_CONTACTS), [found, book]);
  useEffect(() => {
    void importing.loadProviders();
    return () => importing.close();
  }, [importing]);

  return (
    <Modal
      title="Импорт контактов"
      tall={found !== undefined}
      inPlace
      busy={operation !== undefined}
      onClose={onClose}
      tools={
        <>
          <Sources state={state} importing={importing} isBusy={isBusy} />
          {found && (
            <p className="contact-source note">
              <FileText />
              <span className="ellipsis">
                {found.source === 'file' ? withoutDirectionMarks(found.label) : `Контакты из ${found.label}`}
              </span>
            </p>
          )}
          <Hint state={state} isBusy={isBusy} />
          {waitingFor && (
            <ProgressLine>
              {`Подтвердите доступ к контактам ${CONTACT_PROVIDER_LABELS[waitingFor]} в браузере. Затем вернитесь в Velmora Mail.`}
            </ProgressLine>
          )}
          {operation === 'reading' && <ProgressLine>Читаем файл…</ProgressLine>}
          {error && <InlineError>{error}</InlineError>}
          {conflict && (
            <>
              <InlineError>
                Адресная книга изменилась на другом устройстве. Обновите список перед сохранением.
              </InlineError>
              <button
                type="button"
                className="button"
                data-focus-first
                disabled={isBusy}
                onClick={() => importing.refresh()}
              >
                {operation === 'refreshing' ? 'Обновляем список…' : 'Обновить список контактов'}
              </button>
            </>
          )}
          {found && <Summary found={found} newCount={fresh.length} />}
        </>
      }
      footer={
        <>
          <button
            type="button"
            className="button"
            disabled={operation !== undefined}
            onClick={waitingFor ? () => importing.stopProviderImport() : onClose}
          >
            {waitingFor ? 'Отменить подключение' : 'Отмена'}
          </button>
          <button
            type="button"
            className="button primary"
            disabled={isBusy || conflict || fresh.length === 0}
            onClick={() => importing.save(fresh)}
          >
            {operation === 'saving' ? 'Сохраняем…' : 'Сохранить контакты'}
          </button>
        </>
      }
    >
      {fresh.length > 0 && (
        <LongList items={fresh.slice(0, shownCount)} label="Новые контакты" question={found}>
          {(contact) => (
            <BookEntry key={contact.email} entry={{ kind: 'contact', value: { id: '', ...contact } }} />
          )}
        </LongList>
      )}
      {found && fresh.length === 0 && (
        <p>
          {found.source === 'file'
            ? 'В файле нет новых контактов для добавления.'
            : 'Нет новых контактов для добавления.'}
        </p>
      )}
      {fresh.length > shownCount && (
        <button type="button" className="button more-contacts" onClick={() => importing.showMore()}>
          Показать ещё контакты
        </button>
      )}
    </Modal>
  );
}

type PartProps = { state: ContactsImportState; isBusy: boolean };

function Sources({ state, isBusy, importing }: PartProps & { importing: ContactsImport }) {
  const { providers, found, conflict } = state;
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <fieldset className="contact-sources" aria-label="Источник контактов" disabled={isBusy}>
      <button
        type="button"
        data-focus-first={!conflict || undefined}
        onClick={() => chooser.current?.click()}
      >
        <span className="provider-mark file-mark">
          <FileUp />
        </span>
        {found?.source === 'file' ? 'Выбрать другой файл' : 'Выбрать файл'}
      </button>
      <input
        ref={chooser}
        type="file"
        hidden
        aria-label="Файл контактов"
        accept=".csv,.vcf,.vcard,text/csv,text/vcard,text/x-vcard"
        onChange={({ target }) => {
          const file = target.files?.[0];
          // Allows choosing the same file again.
          target.value = '';
          if (file) void importing.importFile(file);
        }}
      />
      {providers.map((provider) => (
        <button
          key={provider}
          type="button"
          aria-describedby="contact-sources-hint"
          onClick={() => importing.importFromProvider(provider)}
        >
          <ProviderMark provider={provider} />
          Импорт из {CONTACT_PROVIDER_LABELS[provider]}
        </button>
      ))}
    </fieldset>
  );
}

function ProviderMark({ provider }: { provider: ContactProvider }) {
  const tile = PROVIDER_GRID.find(({ name }) => name === CONTACT_PROVIDER_LABELS[provider]);
  return (
    <span className="provider-mark" style={{ background: tile?.color }} aria-hidden="true">
      {tile?.mark}
    </span>
  );
}

function Hint({ state, isBusy }: PartProps) {
  const { providers, waitingFor, found, error } = state;
  if (providers.length > 0) {
    if (waitingFor) return null;
    return (
      <p id="contact-sources-hint" className="note">
        {!found && 'Поддерживаются CSV и vCard. '}
        Подтвердите доступ к контактам, чтобы импортировать имена и адреса из почтового сервиса.
      </p>
    );
  }
  if (found || isBusy || error) return null;
  return <p className="note">CSV или vCard. Сначала проверьте список, затем сохраните контакты.</p>;
}

function Summary({ found, newCount }: { found: FoundContacts; newCount: number }) {
  const { preview } = found;
  const isFile = found.source === 'file';
  const totals = [
    ['К добавлению', newCount],
    ['Уже в книге', preview.contacts.length - newCount],
    [isFile ? 'Повторы в файле' : 'Повторы в контактах', preview.duplicates],
    ['Пропущено', preview.skipped],
  ];
  return (
    <dl
      className="contact-totals"
      aria-label={isFile ? 'Результат проверки файла' : 'Результат загрузки контактов'}
    >
      {totals.map(([name, count]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{count}</dd>
        </div>
      ))}
    </dl>
  );
}
