import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord } from '../../../shared/records.ts';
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
import { folderAppearanceScope, type SharedEntries, withSharedEntry } from '../../settings/mailbox-scope.ts';
import { effectiveAppearance, writePortableAppearance } from '../../settings/portable-appearance.ts';
import { senderNamesForAccounts } from '../../settings/sender-names.ts';

/** Where a profile keeps a setting that it doesn't store like the services, under the same name. */
export type Keeping = {
  /** The members of the profile that it is in. */
  members: readonly string[];
  read(profile: ProfileDocument): unknown;
  write?(profile: ProfileDocument, next: unknown, before: unknown): void;
};

export const keptAlike = (name: string): Keeping => ({
  members: [name],
  read: (profile) => membersOf(profile)[name],
  write(profile, next) {
    membersOf(profile)[name] = next;
  },
});

/** A setting that each mailbox has for itself, by account id. */
const ofMailboxes = <Entry>(
  members: readonly string[],
  read: (profile: ProfileDocument) => Record<string, Entry>,
  write?: (profile: ProfileDocument, accountId: string, entry: Entry) => void,
): Keeping => ({
  members,
  read,
  ...(write && {
    write(profile, next, before) {
      const known = before as Record<string, Entry>;
      for (const [id, entry] of Object.entries(next as Record<string, Entry>)) {
        if (!sameJson(known[id], entry)) write(profile, id, entry);
      }
    },
  }),
});

const eachAccount = <Entry>(profile: ProfileDocument, read: (account: MailAccount) => Entry | undefined) =>
  Object.fromEntries(
    profile.accounts.flatMap((account) => {
      const entry = read(account);
      return entry === undefined ? [] : [[account.id, entry] as const];
    }),
  );

/** Settings that only mailboxes connected for all devices have. */
const ofConnections = <Entry>(
  member: 'sharedSenderDisplayNames' | 'sharedMailboxAppearance',
  read: (profile: ProfileDocument) => Record<string, Entry>,
) =>
  ofMailboxes([member], read, (profile, accountId, entry) => {
    const scope = folderAppearanceScope(profile, accountId);
    const shared = profile[member] as SharedEntries<Entry> | undefined;
    if (scope) membersOf(profile)[member] = withSharedEntry(shared, scope, entry);
  });

export const appearance: Keeping = {
  members: ['appearance', 'sharedPortableAppearance'],
  read: (profile) => effectiveAppearance(profile) ?? {},
  write: (profile, next) => void writePortableAppearance(profile, next),
};

export const mailRules: Keeping = {
  members: ['mailRules'],
  // Rules that the service has taken over rest here.
  read: (profile) =>
    profile.mailRules?.filter((rule) => isRecord(rule) && !isHandedOver(profile, rule.accountId)),
  write: (profile, next) => storeMailRules(profile, next as MailRule[]),
};

export const folderMarks = ofMailboxes(
  ['folderAppearances', 'sharedFolderAppearances'],
  (profile) => eachAccount(profile, ({ id }) => accountFolderAppearances(profile, id)),
  (profile, id, marks) =>
    writeFolderAppearances(profile, id, cleanFolderAppearances(marks), Object.keys(marks)),
);

export const imagePolicies = ofMailboxes(
  ['externalImagePreferences', 'sharedExternalImagePreferences'],
  effectiveExternalImagePreferences,
  (profile, id, policy) => {
    const account = profile.accounts.find((one) => one.id === id);
    if (account) writeExternalImagePreferences(profile, account, policy);
  },
);

export const sharedLooks = ofConnections('sharedMailboxAppearance', mailboxAppearances);
export const senderNames = ofConnections('sharedSenderDisplayNames', senderNamesForAccounts);

/** The names and marks in the accounts themselves, which are stored with these. */
export const ownLooks = ofMailboxes(['accounts'], (profile) => eachAccount(profile, chosenLook));
