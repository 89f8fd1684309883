import { hash } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Names, namesFrom } from './form.ts';
import { ALL, ALL_SETTINGS, isOnlyIn, sectionOf } from './synced-settings.ts';
import { type Change, readValues, UNREAD, type Values, withValues } from './values.ts';

/** Settings as they are stored in one place, and the names that mailboxes have there. */
export type Side = { settings: JsonRecord; names: Names };

/** Returns the name of a mailbox that is the same on every computer. */
export function refFor({ email }: Pick<MailAccount, 'email'>): string {
  return hash('sha256', email.toLowerCase());
}

export const valuesIn = ({ settings, names }: Side): Values => readValues(ALL, settings, names);

/** Applies changes. What has no room or no place yet is left out, and is tried again by the next run. */
export const withChanges = (
  { settings, names }: Side,
  changes: readonly Change[],
  full?: Set<string>,
): JsonRecord => withValues(ALL, settings, changes, names, full) as JsonRecord;

/** Returns a profile's settings in the form of the services, with its own account ids. */
export const settingsOf = (profile: ProfileDocument): JsonRecord =>
  Object.fromEntries(
    ALL_SETTINGS.flatMap(({ name, kept }) => {
      const settings = kept.read(profile);
      return settings === undefined ? [] : [[name, settings]];
    }),
  );

/** Stores changed settings, each where the rest of the program looks for it. */
export function storeSettings(profile: ProfileDocument, before: JsonRecord, after: JsonRecord): void {
  for (const { name, kept } of ALL_SETTINGS) {
    if (!sameJson(before[name], after[name])) kept.write?.(profile, after[name], before[name]);
  }
}

export const namesIn = (
  profile: ProfileDocument,
  isWanted: (account: MailAccount) => boolean = () => true,
): Names => ({
  ...namesFrom(new Map(profile.accounts.filter(isWanted).map((account) => [account.id, refFor(account)]))),
  keepsOthers: true,
});
/** In a server copy mailboxes already have their common names. */
export const namesInCopy = (accounts: readonly Pick<MailAccount, 'email'>[]): Names =>
  namesFrom(new Map(accounts.map((account) => [refFor(account), refFor(account)])));

export const valuesOf = (profile: ProfileDocument): Values =>
  valuesIn({ settings: settingsOf(profile), names: namesIn(profile) });

/** Returns a profile's settings in the form of a server copy. */
export function captureSettings(profile: ProfileDocument): JsonRecord {
  const isCopied = ([address, value]: Change) =>
    value !== UNREAD && sectionOf(address) !== 'mailboxes' && !isOnlyIn('document', address);
  const names = namesInCopy(profile.accounts);
  return withChanges({ settings: {}, names }, [...valuesOf(profile)].filter(isCopied));
}
