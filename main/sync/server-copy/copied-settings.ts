import { liveConnection } from '../../../shared/accounts/account.ts';
import { type SignatureSettings, withoutMissing } from '../../../shared/compose/signature.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { chosenLook, type MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, NOTHING } from '../settings/agreement.ts';
import type { Terms } from '../settings/compare.ts';
import { meet } from '../settings/meeting.ts';
import { changeSettings, refFor, settingsOf } from '../settings/stored-settings.ts';
import { sectionOf, settingAt } from '../settings/synced-settings.ts';
import type { Address, Change } from '../settings/values.ts';
import { travelsInCopy } from '../settings/ways.ts';
import type { OpenedCopy } from './server-copy.ts';

export type CopyContent = Pick<OpenedCopy, 'accounts' | 'settings'>;

/** Compares a profile's settings with those of the server copy. `copy` lacks the accounts that this computer doesn't have. */
export function copiedSettings(profile: ProfileDocument, copy: CopyContent, known: Agreement = NOTHING) {
  // A mailbox that is known through the service only has no account in the copy.
  const connected = profile.accounts.filter(liveConnection);
  const travels = travelsInCopy(profile, new Set([...copy.accounts, ...connected].map(refFor)));
  const here = settingsOf(profile);
  const there = settingsIn(copy);
  const meeting = meet(here, there, known, (...value) => travels(...value) !== false);
  const { stored, ours, theirs } = meeting;
  const valueAt = (address: Address) => ours.travelling.get(address) ?? theirs.travelling.get(address);
  const isOnlyRead = (address: Address) => travels(address, valueAt(address)) === 'moving';

  const outlivesDeletion = (address: Address) => settingAt(address)?.outlivesDeletion?.(profile);
  const outliving = Object.keys(known.remote).filter(outlivesDeletion);
  // '' says that there was no entry. So who has deleted one counts as not having changed it, and the other side's change wins.
  const elsewhere = {
    ...profile.workspaceSync?.agreed?.local,
    ...Object.fromEntries(outliving.map((address) => [address, ''])),
  };
  const compare = (terms: Terms) => meeting.compare(known, { ...terms, elsewhere });

  return {
    /** Returns the changes for a profile, and what its server copy has then. */
    plan(terms: Terms) {
      const { pull, push, open } = compare(terms);
      const after = meeting.after(here, pull);
      const sent = push.filter(([address]) => !isOnlyRead(address));
      const { mailboxes, mailSignatures, ...settings } = meeting.pushed(sent, after);
      return {
        pull,
        isPulled: !sameJson(after, here),
        open: open.filter((address) => !isOnlyRead(address)),
        settings: {
          ...settings,
          ...(isRecord(mailSignatures) && {
            mailSignatures: withoutMissing(mailSignatures as SignatureSettings),
          }),
        },
        looks: mailboxes as Record<string, MailboxLook>,
      };
    },
    store: (target: ProfileDocument, pull: readonly Change[]) =>
      changeSettings(target, (settings) => meeting.after(settings, pull)),
    /** Returns what the user can take from the copy beside its accounts. Automatic sync takes the rest without a question. */
    offered(): Change[] {
      const unasked = new Set(profile.sync?.auto && compare({}).pull.map((change) => JSON.stringify(change)));
      const isAsked = (change: Change) => !isLook(change[0]) && !unasked.has(JSON.stringify(change));
      return compare({ chosen: 'theirs' }).pull.filter(isAsked);
    },
    /** After a review, what the user was asked about and hasn't taken (`declined`) stays different. */
    newAgreement(declined?: readonly Change[]): Agreement {
      const { open, pull } = declined ? compare({}) : { open: [], pull: [] };
      // While automatic sync is off, the user was also asked about what only others have changed or deleted.
      const sections = new Set(declined?.map(([address]) => sectionOf(address)));
      const isKept = ([address]: Change) => isLook(address) || sections.has(sectionOf(address));
      const kept = profile.sync?.auto ? [] : pull.filter(isKept);
      const settled = [...open, ...kept.map(([address]) => address)];
      return meeting.newAgreement(known, { own: stored.travelling, theirs: theirs.travelling }, settled);
    },
  };
}

/** Whether a place concerns the name or mark of a mailbox. Copies keep these in the accounts, and the user reviews them there. */
export const isLook = (address: Address) => sectionOf(address) === 'mailboxes';

/** Returns all settings of a copy, with the looks from its accounts. */
export const settingsIn = ({ accounts, settings }: CopyContent): JsonRecord => ({
  ...settings,
  mailboxes: Object.fromEntries(accounts.map((account) => [refFor(account), chosenLook(account)])),
});

/** Returns a profile's settings in the form of a new copy. */
export const captureSettings = (profile: ProfileDocument): JsonRecord =>
  copiedSettings(profile, { accounts: profile.accounts, settings: undefined }).plan({}).settings;
