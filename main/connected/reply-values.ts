/*
 * Reads values of unknown type from service replies. `listOf` and `recordOf` throw on a wrong
 * form, while the other readers answer with an empty, false or undefined value.
 */
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { invalidResponse } from './cloud-mail-errors.ts';

export function listOf(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw invalidResponse();
  return value;
}

export function recordOf(value: unknown): JsonRecord {
  if (!isRecord(value)) throw invalidResponse();
  return value;
}

export const text = (value: unknown) => (typeof value === 'string' ? value : '');
export const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
export const flag = (value: unknown) => value === true;
/**
 * 0 and 7 pass; -1, 1.5 and "7" give undefined.
 */
export const wholeNumber = (value: unknown) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined;

/** The listed members of a record. Missing and invalid ones are left out. */
export function members(value: unknown, readers: Record<string, (member: unknown) => unknown>): JsonRecord {
  const record = isRecord(value) ? value : {};
  // A reader runs only on a present member, and only undefined removes it: a number read with
  // `text` stays as an empty string.
  const read = Object.entries(readers).map(([name, reader]) => [
    name,
    record[name] === undefined ? undefined : reader(record[name]),
  ]);
  return Object.fromEntries(read.filter(([, member]) => member !== undefined));
}
