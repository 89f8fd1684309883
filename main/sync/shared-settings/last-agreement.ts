import type { JsonRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, NOTHING } from '../settings/agreement.ts';
import type { Both } from '../settings/meeting.ts';
import { isOnlyIn, sectionOf } from '../settings/synced-settings.ts';
import { type Address, addressOf, stepsOf, type Values } from '../settings/values.ts';
import { mailboxOf } from '../settings/ways.ts';
import type { SharedDocument } from './sealed-settings.ts';

/** Returns what this computer and the document last agreed on. */
export function lastAgreement(
  { workspaceSync, sharedSettingsUnanswered }: ProfileDocument,
  there: JsonRecord,
  lineage: readonly string[],
): Agreement {
  const arrived = sharedSettingsUnanswered?.writes.findLast(({ mark }) => lineage.includes(mark));
  const agreed = arrived?.agreed ?? workspaceSync?.agreed ?? NOTHING;
  // A client that doesn't know a setting omits all of it, which isn't a deletion.
  const counts = ([address]: [Address, string]) => sectionOf(address) in there;
  const counting = (hashes: Agreement['local']) => Object.fromEntries(Object.entries(hashes).filter(counts));
  return { local: counting(agreed.local), remote: counting(agreed.remote) };
}

/**
 * Settings of a mailbox that is new in the document were last agreed on in the server copy, which keeps them. What was
 * deleted since is listed in the document (`deletedInCopy`), so that it doesn't return with a computer that still has it.
 */
export function movedFromCopy(
  profile: ProfileDocument,
  connections: ReadonlyMap<string, string>,
  document: SharedDocument,
) {
  const copied = profile.syncedCopy?.agreed?.settings.local ?? {};
  const known = profile.workspaceSync?.mailboxes ?? [];
  const inDocument = (address: Address) =>
    addressOf(stepsOf(address).map((step) => connections.get(step) ?? step));
  const deletedThere = new Set(Array.isArray(document.deletedInCopy) ? document.deletedInCopy : []);
  const isNew = (address: Address, value: unknown) => {
    const id = connections.get(mailboxOf(address, value) ?? '');
    return id !== undefined && !known.includes(id);
  };
  return {
    copied,
    agreed({ local, remote }: Agreement, { own, theirs }: Both): Agreement {
      const isMoved = ([address]: [Address, string]) =>
        isNew(address, theirs.get(address) ?? own.get(address)) &&
        (theirs.has(address) || deletedThere.has(inDocument(address)));
      const moved = [...connections.values()].every((id) => known.includes(id))
        ? {}
        : Object.fromEntries(Object.entries(copied).filter(isMoved));
      return { local: { ...local, ...moved }, remote: { ...remote, ...moved } };
    },
    /** Returns what the copy still has, although it was deleted. `allOwn` reads all values of this computer. */
    deleted(theirs: Values, allOwn: () => Values): unknown[] {
      const missing = Object.keys(copied).filter((address) => {
        if (theirs.has(address)) return false;
        const mailbox = mailboxOf(address);
        const isShared = mailbox === undefined || connections.has(mailbox);
        return isShared && !isOnlyIn('copy', address);
      });
      const own = missing.length > 0 ? allOwn() : new Map();
      const gone = missing.filter((address) => !own.has(address)).map(inDocument);
      const present = new Set(deletedThere.size > 0 ? [...theirs.keys()].map(inDocument) : []);
      return [...deletedThere.difference(present).union(new Set(gone))];
    },
  };
}
