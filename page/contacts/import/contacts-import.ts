import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { AddressBook, AddressBookImportResult } from '../../../shared/contacts/address-book.ts';
import type { ContactFields } from '../../../shared/contacts/contact-fields.ts';
import type { ContactImportPreview, ContactProvider } from '../../../shared/contacts/contact-import.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { createStore } from '../../kit/state/store.ts';
import { CONTACT_FILE_LIMITS, parseContactsFile } from '../file/contacts-file.ts';
import { contactsFileErrorText, tooMuch } from '../file/import-failure.ts';
import { CONTACT_PROVIDER_LABELS, CONTACT_PROVIDERS, contactsProviderErrorText } from './provider-texts.ts';

const POLL_MS = 1_000;
/** The number of contacts listed at first, and added by "show more". */
const CONTACT_IMPORT_PAGE = 50;
const EXPIRED = 'Время подтверждения истекло. Выберите источник ещё раз.';
const DENIED = 'Доступ к контактам не подтверждён. Выберите источник, чтобы попробовать ещё раз.';

export type FoundContacts = {
  source: 'file' | 'provider';
  label: string;
  preview: ContactImportPreview;
};
export type ContactsImportState = {
  providers: readonly ContactProvider[];
  operation: 'reading' | 'saving' | 'refreshing' | undefined;
  /** Set while the provider's page is open in the browser. */
  waitingFor: ContactProvider | undefined;
  found: FoundContacts | undefined;
  shownCount: number;
  /** Set when another device has changed the book since the import began. */
  conflict: boolean;
  error: string;
};

/** With an `id`, the service still stores the attempt. */
type Attempt = { controller: AbortController; id?: string };

export type ContactsImportBridge = Pick<
  DesktopBridge,
  | 'getAddressBook'
  | 'importAddressBookContacts'
  | 'getAddressBookImportProviders'
  | 'startAddressBookProviderImport'
  | 'getAddressBookProviderImport'
  | 'cancelAddressBookProviderImport'
>;
type Dependencies = {
  bridge: () => ContactsImportBridge;
  syncOwner: string;
  onRefresh: (book: AddressBook) => void;
  onSaved: (result: AddressBookImportResult) => void;
};

/** Finds contacts in a file or at a mail provider for review. */
export class ContactsImport {
  readonly #deps: Dependencies;
  readonly #store = createStore<ContactsImportState>({
    providers: [],
    operation: undefined,
    waitingFor: undefined,
    found: undefined,
    shownCount: CONTACT_IMPORT_PAGE,
    conflict: false,
    error: '',
  });
  #attempt: Attempt | undefined;
  #isClosed = false;

  constructor(dependencies: Dependencies) {
    this.#deps = dependencies;
  }

  get = () => this.#store.get();
  subscribe = (listener: () => void) => this.#store.subscribe(listener);
  isBusy = () => this.get().operation !== undefined || this.#attempt !== undefined;

  /** If the request fails, no provider is offered. */
  async loadProviders(): Promise<void> {
    const answer = await this.#deps
      .bridge()
      .getAddressBookImportProviders()
      .catch(() => undefined);
    const offered = answer?.providers ?? [];
    this.#set({ providers: CONTACT_PROVIDERS.filter((provider) => offered.includes(provider)) });
  }

  async importFile(file: File): Promise<void> {
    if (this.isBusy()) return;
    this.#set({ found: undefined, shownCount: CONTACT_IMPORT_PAGE });
    if (file.size > CONTACT_FILE_LIMITS.maxBytes) {
      this.#set({ error: contactsFileErrorText(tooMuch()) });
      return;
    }
    await this.#run('reading', async () => {
      const bytes = new Uint8Array(await file.arrayBuffer());
      try {
        const preview = parseContactsFile(bytes, formatOf(file.name));
        this.#set({ found: { source: 'file', label: file.name, preview } });
      } finally {
        bytes.fill(0);
      }
    });
  }

  async importFromProvider(provider: ContactProvider): Promise<void> {
    if (this.isBusy()) return;
    const attempt: Attempt = { controller: new AbortController() };
    const { signal } = attempt.controller;
    this.#attempt = attempt;
    this.#set({ waitingFor: provider, error: '' });
    try {
      const change = await this.#follow(attempt, provider);
      if (!signal.aborted) this.#set(change);
    } catch (failure) {
      if (!signal.aborted) this.#set({ error: contactsProviderErrorText(failure) });
    }
    this.#stop(attempt);
  }

  /** The browser's page may stay open, but its result is ignored. */
  stopProviderImport(): void {
    if (this.#attempt) this.#stop(this.#attempt);
  }

  showMore(): void {
    this.#set({ shownCount: this.get().shownCount + CONTACT_IMPORT_PAGE });
  }

  save(contacts: readonly ContactFields[]): Promise<void> {
    const { bridge, syncOwner, onSaved } = this.#deps;
    return this.#run('saving', async () => {
      const rows = contacts.map(({ name, email }) => ({ name, email }));
      const result = await bridge().importAddressBookContacts({ syncOwner, contacts: rows });
      if (!this.#isClosed) onSaved(result);
    });
  }

  refresh(): Promise<void> {
    const { bridge, syncOwner, onRefresh } = this.#deps;
    return this.#run('refreshing', async () => {
      const book = await bridge().getAddressBook({ syncOwner });
      if (this.#isClosed) return;
      onRefresh(book);
      this.#set({ conflict: false });
    });
  }

  close(): void {
    this.stopProviderImport();
    this.#isClosed = true;
  }

  #set(change: Partial<ContactsImportState>): void {
    if (!this.#isClosed) this.#store.set(change);
  }

  async #run(operation: ContactsImportState['operation'], action: () => Promise<void>): Promise<void> {
    if (this.isBusy()) return;
    this.#set({ operation, error: '' });
    try {
      await action();
    } catch (failure) {
      if (operation === 'saving' && errorCode(failure) === 'ADDRESS_BOOK_CONFLICT') {
        this.#set({ conflict: true });
      } else {
        this.#set({
          error: operation === 'reading' ? contactsFileErrorText(failure) : errorMessage(failure),
        });
      }
    }
    this.#set({ operation: undefined });
  }

  /** Polls the service until the user has answered in the browser. */
  async #follow(attempt: Attempt, provider: ContactProvider): Promise<Partial<ContactsImportState>> {
    const { bridge, syncOwner } = this.#deps;
    const { signal } = attempt.controller;
    const { id, expiresAt } = await bridge().startAddressBookProviderImport({ syncOwner, provider });
    attempt.id = id;
    while (!signal.aborted && Number.isFinite(expiresAt) && Date.now() < expiresAt) {
      const { status, preview } = await bridge().getAddressBookProviderImport({ syncOwner, id });
      if (status === 'pending') {
        await waitImportPollStep(signal);
        continue;
      }
      // The main process has already removed this attempt.
      delete attempt.id;
      if (!preview) return { error: status === 'denied' ? DENIED : EXPIRED };
      const label = CONTACT_PROVIDER_LABELS[provider];
      return { found: { source: 'provider', label, preview }, shownCount: CONTACT_IMPORT_PAGE };
    }
    return { error: EXPIRED };
  }

  #stop(attempt: Attempt): void {
    attempt.controller.abort();
    const { id } = attempt;
    delete attempt.id;
    const { bridge, syncOwner } = this.#deps;
    // If this request fails, the service drops the attempt by itself.
    if (id) {
      bridge()
        .cancelAddressBookProviderImport({ syncOwner, id })
        .catch(() => {});
    }
    if (this.#attempt !== attempt) return;
    this.#attempt = undefined;
    this.#set({ waitingFor: undefined });
  }
}

/** Waits a second, or until the user cancels. */
function waitImportPollStep(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    function end() {
      clearTimeout(timer);
      signal.removeEventListener('abort', end);
      resolve();
    }
    const timer = setTimeout(end, POLL_MS);
    signal.addEventListener('abort', end);
    if (signal.aborted) end();
  });
}

function formatOf(name: string): 'csv' | 'vcard' | undefined {
  if (/\.(?:vcf|vcard)$/i.test(name)) return 'vcard';
  return /\.csv$/i.test(name) ? 'csv' : undefined;
}

export function newContacts(preview: ContactImportPreview, { contacts }: AddressBook): ContactFields[] {
  const known = new Set(contacts.map(({ email }) => email.toLowerCase()));
  return preview.contacts.filter(({ email }) => !known.has(email.toLowerCase()));
}
