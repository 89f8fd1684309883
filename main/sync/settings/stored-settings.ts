import { hash } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { ALL, ALL_SETTINGS } from './synced-settings.ts';
import { type Address, type Change, readValues, type Values, withValues } from './values.ts';

/** Returns the name of a mailbox that is the same on every computer. */
export function refFor({ email }: Pick<MailAccount, 'email'>): string {
  return hash('sha256', email.toLowerCase());
}

export const valuesIn = (settings: JsonRecord): Values => readValues(ALL, settings);

/** Applies changes. What has no room or no place yet is left out, and is tried again by the next run. */
export const withChanges = (settings: JsonRecord, changes: readonly Change[], full?: Set<Address>) =>
  withValues(ALL, settings, changes, full) as JsonRecord;

/** Replaces ids wherever they stand, as keys and as values. They are random, so no other text equals one. */
export function renamed<Value>(value: Value, ids: ReadonlyMap<unknown, string>): Value {
  if (ids.size === 0) return value;
  if (typeof value !== 'object' || value === null) return (ids.get(value) as Value | undefined) ?? value;
  if (Array.isArray(value)) return value.map((entry) => renamed(entry, ids)) as Value;
  const entries = Object.entries(value);
  const next = entries.map(([key, entry]) => [ids.get(key) ?? key, renamed(entry, ids)] as const);
  // Thousands of folder marks have no ids in them. Copying them would take most of the time.
  const isSame = entries.every(([key, entry], index) => next[index]?.[0] === key && next[index][1] === entry);
  return isSame ? value : (Object.fromEntries(next) as Value);
}

/** Returns a profile's settings in the form of the services, with the common names of its mailboxes. */
export function settingsOf(profile: ProfileDocument): JsonRecord {
  const settings = Object.fromEntries(ALL_SETTINGS.map(({ name, kept }) => [name, kept.read(profile)]));
  return renamed(settings, new Map(profile.accounts.map((account) => [account.id, refFor(account)])));
}

/** Changes settings, and stores each where the rest of the program looks for it. */
export function changeSettings(profile: ProfileDocument, change: (settings: JsonRecord) => JsonRecord): void {
  const before = settingsOf(profile);
  const after = change(before);
  const ids = new Map(profile.accounts.map((account) => [refFor(account), account.id]));
  for (const { name, kept } of ALL_SETTINGS) {
    if (!sameJson(before[name], after[name])) kept.write(profile, renamed(after[name], ids));
  }
}

export const valuesOf = (profile: ProfileDocument): Values => valuesIn(settingsOf(profile));

/** The members of a profile that hold settings of the document shared with the browser. */
const SHARED_MEMBERS = [
  'accounts',
  ...ALL_SETTINGS.flatMap(({ name, only }) => (only === 'copy' ? [] : [name])),
];
export const isSharedAlike = (one: ProfileDocument, other: ProfileDocument) =>
  SHARED_MEMBERS.every((name) => sameJson(membersOf(one)[name], membersOf(other)[name]));
