import { isRecord } from '../../../shared/records.ts';
import type { MailRule } from '../../../shared/rules/mail-rule.ts';
import { chosenLook, type MailboxLook, withLookOf } from '../../accounts/mail-account.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import { handedOverRules } from '../../settings/handed-over-rules.ts';
import { senderNamesForAccounts } from '../../settings/sender-names.ts';

/** How a profile keeps a setting. By default, it stores it like the services, under the same name. */
export type Keeping = {
  read(profile: ProfileDocument): unknown;
  write(profile: ProfileDocument, next: unknown): void;
};

export const keptAlike = (name: string): Keeping => ({
  read: (profile) => membersOf(profile)[name],
  write(profile, next) {
    membersOf(profile)[name] = next;
  },
});

export const mailRules: Keeping = {
  read(profile) {
    const served = handedOverRules(profile);
    return profile.mailRules?.filter((rule) => isRecord(rule) && !served.has(rule.id));
  },
  write: (profile, next) => storeMailRules(profile, next as MailRule[]),
};

/** Before a mailbox has a sender name, its own name is used. */
export const senderNames: Keeping = { ...keptAlike('senderDisplayNames'), read: senderNamesForAccounts };

/** The names and marks in the accounts themselves. */
export const ownLooks: Keeping = {
  read: ({ accounts }) => Object.fromEntries(accounts.map((account) => [account.id, chosenLook(account)])),
  write(profile, next) {
    const looks = next as Record<string, MailboxLook>;
    profile.accounts = profile.accounts.map((account) => withLookOf(account, looks[account.id] ?? account));
  },
};
