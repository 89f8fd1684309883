import type { ExternalImagePreferences } from '../../../shared/mail/external-images.ts';
import type { FolderAppearances } from '../../../shared/mail/folder.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import type { MailRule } from '../../../shared/rules/mail-rule.ts';
import { chosenLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import {
  accountFolderAppearances,
  cleanFolderAppearances,
  writeFolderAppearances,
} from '../../settings/folder-appearances.ts';
import { isHandedOver } from '../../settings/handed-over-rules.ts';
import {
  effectiveExternalImagePreferences,
  writeExternalImagePreferences,
} from '../../settings/image-policies.ts';
import { mailboxAppearances } from '../../settings/mailbox-appearances.ts';
import { folderAppearanceScope, withSharedEntry } from '../../settings/mailbox-scope.ts';
import { effectiveAppearance, writePortableAppearance } from '../../settings/portable-appearance.ts';
import { senderNamesForAccounts } from '../../settings/sender-names.ts';

/** Settings that the profile stores in the same form as the services, under the same name. */
const ALIKE = [
  'accountGroups',
  'notificationPreferences',
  'savedSearches',
  'composePreferences',
  'mailSignatures',
  'railFavoriteAccounts',
];

/** Returns a profile's settings in the form of the services, with its own account ids. */
export function settingsOf(profile: ProfileDocument): JsonRecord {
  const { accounts, mailSignatures } = profile;
  const alike = ALIKE.flatMap((name) =>
    membersOf(profile)[name] === undefined ? [] : [[name, membersOf(profile)[name]]],
  );
  const each = <Value>(read: (id: string) => Value | undefined) =>
    Object.fromEntries(accounts.flatMap(({ id }) => (read(id) === undefined ? [] : [[id, read(id)]])));
  return {
    ...Object.fromEntries(alike),
    ...(mailSignatures && {
      mailSignatures: { ...mailSignatures, accounts: each((id) => mailSignatures.accounts?.[id]) },
    }),
    appearance: effectiveAppearance(profile) ?? {},
    // Rules that the service has taken over rest here.
    mailRules: (profile.mailRules ?? []).filter(
      (rule) => isRecord(rule) && !isHandedOver(profile, rule.accountId),
    ),
    externalImagePreferences: effectiveExternalImagePreferences(profile),
    folderAppearances: each((id) => accountFolderAppearances(profile, id)),
    senderDisplayNames: senderNamesForAccounts(profile),
    mailboxAppearance: mailboxAppearances(profile),
    mailboxes: Object.fromEntries(accounts.map((account) => [account.id, chosenLook(account)])),
  };
}

/** Stores changed settings, each where the rest of the program looks for it. */
export function storeSettings(profile: ProfileDocument, before: JsonRecord, after: JsonRecord): void {
  const changed = (name: string) => !sameJson(before[name], after[name]);
  const changedIn = <Entry>(name: string) => {
    const [known, next] = [before[name], after[name]] as Record<string, Entry>[];
    return Object.entries(next ?? {}).filter(([id, entry]) => !sameJson(known?.[id], entry));
  };
  for (const name of ALIKE) if (changed(name)) membersOf(profile)[name] = after[name];
  if (changed('appearance')) writePortableAppearance(profile, after.appearance);
  if (changed('mailRules')) storeMailRules(profile, after.mailRules as MailRule[]);
  for (const [id, marks] of changedIn<FolderAppearances[string]>('folderAppearances')) {
    writeFolderAppearances(profile, id, cleanFolderAppearances(marks), Object.keys(marks));
  }
  for (const [id, policy] of changedIn<ExternalImagePreferences>('externalImagePreferences')) {
    const account = profile.accounts.find((one) => one.id === id);
    if (account) writeExternalImagePreferences(profile, account, policy);
  }
  for (const [name, member] of [
    ['senderDisplayNames', 'sharedSenderDisplayNames'],
    ['mailboxAppearance', 'sharedMailboxAppearance'],
  ] as const) {
    for (const [id, entry] of changedIn<never>(name)) {
      const scope = folderAppearanceScope(profile, id);
      if (scope)
        Object.assign(profile, { [member]: withSharedEntry(profile[member] as never, scope, entry) });
    }
  }
}
