/*
 * Converts vault documents to and from bytes and applies the same account checks in both
 * directions. Writing and normal parsing refuse the whole document if one account is invalid,
 * while `usableVaultData` moves such accounts to `unread`. `vaultBytes` later puts them back into
 * the stored `accounts` list.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord, type JsonRecord, unlessRefused } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { jsonBytes, type KnownTexts } from '../kit/input/json-document.ts';
import { validateAccount } from './mail-account.ts';

export const MAX_VAULT_BYTES = 1_000_000;
const MAX_ACCOUNTS = 100;

/** The document in a vault. Other members are up to its owner. */
export type VaultData = {
  accounts: MailAccount[];
  /** Accounts in the format of another program version, kept unchanged. */
  unread?: JsonRecord[];
  [key: string]: unknown;
};

export function vaultError(message: string, code = 'VAULT_INVALID', cause?: unknown): UserError {
  return new UserError(message, { code, cause });
}

/** Checks the document and returns the JSON that the vault encrypts. The document must not change meanwhile. */
export async function vaultBytes(
  document: unknown,
  maxBytes = MAX_VAULT_BYTES,
  known?: KnownTexts,
): Promise<Buffer> {
  const { accounts, unread = [], ...others } = withValidAccounts(document);
  // The unread accounts join after validation, so they count towards the size but not towards the
  // account limit or the check for repeated ids.
  const bytes = await jsonBytes({ accounts: [...accounts, ...unread], ...others }, known);
  if (bytes.length > maxBytes) throw tooLarge(maxBytes);
  return bytes;
}

export function parseVaultBytes(bytes: Buffer, maxBytes = MAX_VAULT_BYTES): VaultData {
  // The size is checked before parsing. Malformed JSON leaves as the parser's own error, not as a
  // `vaultError`.
  if (bytes.length > maxBytes) throw tooLarge(maxBytes);
  return withValidAccounts(JSON.parse(bytes.toString()));
}

/** The usable part of a document from another device. */
export function usableVaultData(bytes: Buffer): VaultData {
  const document: unknown = JSON.parse(bytes.toString());
  if (!isRecord(document) || !Array.isArray(document.accounts)) return withValidAccounts(document);
  // For a valid account, an object of an unknown format and the number 5, `accounts` gets the
  // first and `unread` the other two. The filter below then drops the 5, as it is no record.
  const [accounts = [], unread = []] = [true, false].map((isWanted) =>
    (document.accounts as unknown[]).filter((account) => isValid(account) === isWanted),
  );
  const usable = withValidAccounts({ ...document, accounts });
  return unread.length > 0 ? { ...usable, unread: unread.filter(isRecord) } : usable;
}

const isValid = (account: unknown) => unlessRefused(() => validateAccount(account)) !== undefined;

function withValidAccounts(document: unknown): VaultData {
  if (!isRecord(document) || !Array.isArray(document.accounts) || document.accounts.length > MAX_ACCOUNTS) {
    throw vaultError('Некорректный формат хранилища');
  }
  const accounts = document.accounts.map(validateAccount);
  // Two accounts with the id 'a' give a set of size 1, which is less than 2.
  if (new Set(accounts.map((account) => account.id)).size < accounts.length) {
    throw vaultError('Повторяющиеся идентификаторы аккаунтов');
  }
  return { ...document, accounts };
}

function tooLarge(maxBytes: number): UserError {
  return vaultError(
    maxBytes === MAX_VAULT_BYTES ? 'Хранилище превышает лимит 1 МБ' : 'Хранилище превышает допустимый размер',
  );
}
