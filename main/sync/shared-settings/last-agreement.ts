import type { JsonRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { mailboxOf, ONLY_COPIED, sectionOf } from '../server-copy/copied-settings.ts';
import { type Agreement, alike, inSingleValues, NOTHING } from '../settings/compare.ts';
import { type Address, type Names, nameOf, stepsOf, type Values } from '../settings/form.ts';
import type { Meeting } from '../settings/meeting.ts';
import { refFor, valuesIn } from '../settings/stored-settings.ts';
import type { SharedDocument } from './sealed-settings.ts';

const only = ({ local, remote }: Agreement, isWanted: (address: Address) => boolean): Agreement => {
  const wanted = (hashes: Agreement['local']) =>
    Object.fromEntries(Object.entries(hashes).filter(([address]) => isWanted(address)));
  return { local: wanted(local), remote: wanted(remote) };
};

/** Returns what this computer and the document last agreed on. A mailbox that was removed here and added again has none. */
export function lastAgreement(
  profile: ProfileDocument,
  there: { settings: JsonRecord; names: Names },
  lineage: readonly string[],
  former: JsonRecord,
): Agreement {
  const { workspaceSync: record, sharedSettingsUnanswered } = profile;
  const arrived = sharedSettingsUnanswered?.writes.findLast(({ mark }) => lineage.includes(mark));
  // Earlier versions stored the settings themselves.
  const agreed = arrived?.agreed ?? record?.agreed ?? alike(valuesIn(former, there.names));
  const anew = new Set(
    profile.accounts.flatMap((account) => {
      const known = record?.accounts?.[there.names.stored.get(refFor(account)) ?? ''];
      return known !== undefined && known !== account.id ? [refFor(account)] : [];
    }),
  );
  // A client that doesn't know a setting omits all of it, which isn't a deletion.
  return only(
    agreed,
    (address) => sectionOf(address) in there.settings && !anew.has(mailboxOf(address) ?? ''),
  );
}

/**
 * Settings of a mailbox that is new in the document were last agreed on in the server copy. What was deleted before,
 * here or on another computer, is listed in the document (`deletedInCopy`).
 */
export function movedFromCopy(profile: ProfileDocument, { stored }: Names, document: SharedDocument) {
  const copied = inSingleValues(profile.sync?.auto?.settingsBase ?? NOTHING).local;
  const known = profile.workspaceSync?.accounts ?? {};
  const isNew = (address: Address, value?: unknown) => {
    const id = stored.get(mailboxOf(address, value) ?? '');
    return id !== undefined && !(id in known);
  };
  const inDocument = (address: Address) => nameOf(stepsOf(address).map((step) => stored.get(step) ?? step));
  const deletedThere = Array.isArray(document.deletedInCopy) ? document.deletedInCopy : [];
  return {
    copied,
    agreed({ local, remote }: Agreement, { own, theirs }: Pick<Meeting, 'own' | 'theirs'>): Agreement {
      const moved = Object.fromEntries(
        Object.entries(copied).filter(
          ([address]) =>
            isNew(address, theirs.get(address) ?? own.get(address)) &&
            (theirs.has(address) || deletedThere.includes(inDocument(address))),
        ),
      );
      return { local: { ...local, ...moved }, remote: { ...remote, ...moved } };
    },
    /** Returns what the server copy still has, although it was deleted. `ours` are all values of this computer. */
    deleted(theirs: Values, ours: Values): unknown[] {
      const isGone = (address: Address) => {
        const mailbox = mailboxOf(address);
        const isShared = mailbox === undefined || stored.has(mailbox);
        return (
          isShared && !ONLY_COPIED.includes(sectionOf(address)) && !theirs.has(address) && !ours.has(address)
        );
      };
      const present = new Set([...theirs.keys()].map(inDocument));
      const gone = Object.keys(copied).filter(isGone).map(inDocument);
      return [...new Set([...deletedThere.filter((address) => !present.has(address)), ...gone])];
    },
  };
}
