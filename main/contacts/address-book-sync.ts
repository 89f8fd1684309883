import type { OperationTable } from '../../shared/bridge/operations.ts';
import {
  applyAddressBookChange,
  applyAddressBookImport,
  readAddressBook,
} from '../../shared/contacts/address-book.ts';
import { addressBookError } from '../../shared/contacts/address-book-error.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { isUsableSession, sameSession } from '../sync/session/session-keeper.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import { createDocumentClient, DocumentRequestError } from '../sync/shared-settings/document-client.ts';
import type { SharedDocument } from '../sync/shared-settings/sealed-settings.ts';

const MAX_ATTEMPTS = 3;

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  onChange(): void;
};

/** The address book. Its only copy is sealed on the sync service, and each change is applied to the newest version. */
export function createAddressBookSync({ load, origin, fetchImpl, onChange }: Dependencies) {
  const client = createDocumentClient({ load, origin, fetchImpl });

  async function usableSession(owner: unknown): Promise<SyncSession> {
    const { sync = {} } = await load();
    const { userId, vaultKey, dataKeyLocked } = sync;
    if (owner !== undefined && owner !== userId) throw addressBookError('ADDRESS_BOOK_OWNER_CHANGED');
    if (!userId || !isUsableSession(sync, origin)) throw addressBookError('ADDRESS_BOOK_UNAVAILABLE');
    if (!vaultKey || dataKeyLocked) throw addressBookError('ADDRESS_BOOK_LOCKED');
    return sync;
  }

  async function requireSame(session: SyncSession): Promise<void> {
    const { sync } = await load();
    if (!sameSession(sync, session)) throw addressBookError('ADDRESS_BOOK_OWNER_CHANGED');
    if (sync?.dataKeyLocked) throw addressBookError('ADDRESS_BOOK_LOCKED');
  }

  async function attempt<Result>(
    session: SyncSession,
    work: (document: SharedDocument) => Result,
  ): Promise<Result> {
    const { revision, document } = await client.read(session);
    // Changes replace the book object, so an unchanged object needs no save.
    const before = document.addressBook;
    const result = work(document);
    if (before === document.addressBook || sameJson(before, document.addressBook)) return result;
    await client.write(session, document, revision);
    onChange();
    return result;
  }

  async function withBook<Result>(
    owner: unknown,
    work: (document: SharedDocument) => Result,
  ): Promise<Result> {
    const session = await usableSession(owner);
    for (let count = 0; count < MAX_ATTEMPTS; count += 1) {
      try {
        return await attempt(session, work);
      } catch (error) {
        await requireSame(session);
        // Another device saved first: the change is applied again to its version.
        if (error instanceof DocumentRequestError && error.status === 409) continue;
        const code = errorCode(error) ?? '';
        if (code === 'WORKSPACE_LIMIT') throw addressBookError('ADDRESS_BOOK_LIMIT');
        throw code.startsWith('ADDRESS_BOOK_') ? error : addressBookError('ADDRESS_BOOK_UNAVAILABLE');
      }
    }
    throw addressBookError('ADDRESS_BOOK_CONFLICT');
  }

  return {
    async getAddressBook(input) {
      return withBook(input === undefined ? undefined : ownerOf(input), readAddressBook);
    },
    async mutateAddressBook(change) {
      return withBook(ownerOf(change), (document) => applyAddressBookChange(document, change));
    },
    async importAddressBookContacts(input) {
      return withBook(ownerOf(input), (document) => applyAddressBookImport(document, input));
    },
  } satisfies Partial<OperationTable>;
}

function ownerOf(input: unknown): string {
  if (!isRecord(input) || typeof input.syncOwner !== 'string') throw addressBookError('ADDRESS_BOOK_INVALID');
  return input.syncOwner;
}
