import { expect, test, vi } from 'vitest';
import type { ContactProviderImportAttempt } from '../../../shared/contacts/contact-import.ts';
import { UserError } from '../../../shared/user-error.ts';
import { ContactsImport, type ContactsImportBridge } from './contacts-import.ts';

const preview = { contacts: [{ name: 'Борис', email: 'boris@example.org' }], skipped: 0, duplicates: 0 };
const book = { contacts: [], groups: [] };

function start(
  answers: (ContactProviderImportAttempt | Error)[] = [],
  served: Partial<ContactsImportBridge> = {},
) {
  const cancel = vi.fn(async () => {});
  const onSaved = vi.fn();
  const bridge: ContactsImportBridge = {
    getAddressBook: async () => book,
    importAddressBookContacts: async () => ({ book, added: 1, duplicates: 0 }),
    getAddressBookImportProviders: async () => ({ providers: ['microsoft', 'google'] }),
    startAddressBookProviderImport: async () => ({ id: 'attempt', expiresAt: Date.now() + 600_000 }),
    async getAddressBookProviderImport() {
      const answer = answers.shift() ?? { status: 'pending' };
      if (answer instanceof Error) throw answer;
      return answer;
    },
    cancelAddressBookProviderImport: cancel,
    ...served,
  };
  const importing = new ContactsImport({
    bridge: () => bridge,
    syncOwner: 'u',
    onRefresh: () => {},
    onSaved,
  });
  return { importing, cancel, onSaved };
}

test.each([
  { answer: { status: 'ready', preview } as const, error: '', cancels: 0 },
  { answer: { status: 'denied' } as const, error: 'Доступ к контактам не подтверждён.', cancels: 0 },
  { answer: { status: 'expired' } as const, error: 'Время подтверждения истекло.', cancels: 0 },
  {
    answer: new UserError('', { code: 'contacts_provider_reconnect' }),
    error: 'Войдите в почтовый сервис ещё раз',
    cancels: 1,
  },
])('an import that ends with $answer shows "$error"', async ({ answer, error, cancels }) => {
  const { importing, cancel } = start([{ status: 'pending' }, answer]);
  await importing.importFromProvider('google');
  expect(importing.get()).toMatchObject({ waitingFor: undefined, error: expect.stringContaining(error) });
  expect(importing.get().found).toEqual(error ? undefined : { source: 'provider', label: 'Gmail', preview });
  expect(cancel).toHaveBeenCalledTimes(cancels);
});

test('an import without consent in time is also cancelled at the service', async () => {
  const { importing, cancel } = start([], {
    startAddressBookProviderImport: async () => ({ id: 'attempt', expiresAt: Date.now() + 5 }),
  });
  await importing.importFromProvider('google');
  expect(importing.get().error).toBe('Время подтверждения истекло. Выберите источник ещё раз.');
  expect(cancel).toHaveBeenCalledExactlyOnceWith({ syncOwner: 'u', id: 'attempt' });
});

test('an import cancelled before it has started shows nothing and is deleted at the service', async () => {
  const begun = Promise.withResolvers<{ id: string; expiresAt: number }>();
  const { importing, cancel } = start([{ status: 'ready', preview }], {
    startAddressBookProviderImport: () => begun.promise,
  });
  const first = importing.importFromProvider('google');
  await importing.importFromProvider('microsoft');
  expect(importing.get().waitingFor).toBe('google');
  importing.stopProviderImport();
  expect(importing.isBusy()).toBe(false);
  begun.resolve({ id: 'attempt', expiresAt: Date.now() + 600_000 });
  await first;
  expect(importing.get()).toMatchObject({ found: undefined, error: '' });
  expect(cancel).toHaveBeenCalledOnce();
});

test('if the address book has changed elsewhere, it is reloaded before an import is saved', async () => {
  const refusal = new UserError('', { code: 'ADDRESS_BOOK_CONFLICT' });
  const { importing, onSaved } = start([], { importAddressBookContacts: () => Promise.reject(refusal) });
  await importing.save(preview.contacts);
  expect(importing.get()).toMatchObject({ conflict: true, error: '' });
  await importing.refresh();
  expect(importing.get().conflict).toBe(false);
  expect(onSaved).not.toHaveBeenCalled();
});

test('the format of a file is recognised by its name, or else by its content', async () => {
  const card = 'BEGIN:VCARD\nVERSION:4.0\nEMAIL:boris@example.org\nEND:VCARD\n';
  const { importing } = start();
  await importing.importFile(new File([card], 'contacts.txt'));
  expect(importing.get().found?.preview.format).toBe('vcard');
  await importing.importFile(new File([card], 'contacts.CSV'));
  expect(importing.get()).toMatchObject({
    found: undefined,
    error: 'Не удалось прочитать файл контактов. Выберите CSV или vCard.',
  });
  await importing.importFile(new File([new Uint8Array(2 * 1024 * 1024 + 1)], 'contacts.vcf'));
  expect(importing.get().error).toBe(
    'Файл превышает лимит импорта. Разделите его на несколько файлов и попробуйте ещё раз.',
  );
});
