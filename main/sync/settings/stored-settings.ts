import { hash } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { Change } from './compare.ts';
import { type Names, namesFrom, readValues, stepsOf, UNREAD, type Values, withValues } from './form.ts';
import { settingsOf } from './profile-settings.ts';
import { ALL } from './synced-settings.ts';

/** Returns the name of a mailbox that is the same on every computer. */
export function refFor({ email }: Pick<MailAccount, 'email'>): string {
  return hash('sha256', email.toLowerCase());
}

export const valuesIn = (settings: JsonRecord, names: Names): Values => readValues(ALL, settings, names);

/** Applies changes. What has no room or no place yet is left out, and is tried again by the next run. */
export const withChanges = (
  settings: JsonRecord,
  changes: readonly Change[],
  names: Names,
  full?: Set<string>,
): JsonRecord =>
  changes.length === 0
    ? settings
    : (withValues(
        ALL,
        settings,
        changes.map(([address, value]) => [stepsOf(address), value]),
        names,
        full,
      ) as JsonRecord);

export const namesIn = (
  profile: ProfileDocument,
  isWanted: (account: MailAccount) => boolean = () => true,
) => ({
  ...namesFrom(new Map(profile.accounts.filter(isWanted).map((account) => [account.id, refFor(account)]))),
  keepsOthers: true,
});
/** In a server copy mailboxes already have their common names. */
export const namesInCopy = (accounts: readonly Pick<MailAccount, 'email'>[]) =>
  namesFrom(new Map(accounts.map((account) => [refFor(account), refFor(account)])));

export const valuesOf = (profile: ProfileDocument): Values => valuesIn(settingsOf(profile), namesIn(profile));

/** Returns a profile's settings in the form of a server copy. */
export function captureSettings(profile: ProfileDocument): JsonRecord {
  const isCopied = ([address, value]: Change) =>
    value !== UNREAD && !/^(mailboxes|mailboxAppearance|senderDisplayNames)\n/.test(address);
  return withChanges({}, [...valuesOf(profile)].filter(isCopied), namesInCopy(profile.accounts));
}
