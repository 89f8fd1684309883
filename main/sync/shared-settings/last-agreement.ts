import type { JsonRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, agreedIn, alike, NOTHING } from '../settings/agreement.ts';
import { renamed } from '../settings/stored-settings.ts';
import { sectionOf } from '../settings/synced-settings.ts';
import { type Address, addressOf, stepsOf, type Values } from '../settings/values.ts';
import { mailboxOf, travelsInDocument } from '../settings/ways.ts';

/** Returns what this computer and the document last agreed on. */
export function lastAgreement(
  { workspaceSync, sharedSettingsUnanswered }: ProfileDocument,
  there: JsonRecord,
  lineage: readonly string[],
): Agreement {
  const arrived = sharedSettingsUnanswered?.writes.findLast(({ mark }) => lineage.includes(mark));
  const agreed = arrived?.agreed ?? workspaceSync?.agreed ?? NOTHING;
  // A client that doesn't know a setting omits all of it, which isn't a deletion.
  return agreedIn(agreed, (address) => sectionOf(address) in there);
}

/**
 * Settings of a mailbox that is new in the document were last agreed on in the server copy, which keeps them. What was
 * deleted since is listed in the document (`deletedInCopy`), so that it doesn't return with a computer that still has it.
 */
export function movedFromCopy(
  { syncedCopy, workspaceSync }: ProfileDocument,
  connections: ReadonlyMap<string, string>,
  { deletedInCopy }: JsonRecord,
) {
  const isShared = travelsInDocument(connections);
  const agreedInCopy = syncedCopy?.agreed?.settings.local ?? {};
  const deleted = new Set(Array.isArray(deletedInCopy) ? deletedInCopy : []);
  /** The list holds addresses as texts, in which the mailboxes aren't translated with the rest of the document. */
  const inDocument = (address: Address) => addressOf(renamed(stepsOf(address), connections));
  return {
    agreedInCopy,
    /** Adds what was deleted since. What was agreed on about an earlier connection of a mailbox doesn't count any more. */
    addedTo(former: Agreement, own: Values): Agreement {
      const isNew = (address: Address) => {
        const id = connections.get(mailboxOf(address, own.get(address)) ?? '');
        return id !== undefined && !workspaceSync?.mailboxes?.includes(id);
      };
      const known = agreedIn(former, (address) => !isNew(address));
      const isMoved = (address: Address) => isNew(address) && deleted.has(inDocument(address));
      const { local: moved } = agreedIn(alike(agreedInCopy), isMoved);
      return { local: { ...known.local, ...moved }, remote: { ...known.remote, ...moved } };
    },
    /** Returns what the copy still has, although it was deleted. `allOwn` reads all values of this computer. */
    deleted(theirs: Values, allOwn: () => Values): unknown[] {
      const missing = Object.keys(agreedInCopy).filter(
        (address) => isShared(address) && !theirs.has(address),
      );
      const own = missing.length > 0 ? allOwn() : new Map();
      const gone = missing.filter((address) => !own.has(address)).map(inDocument);
      const present = deleted.size > 0 ? [...theirs.keys()].map(inDocument) : [];
      return [...deleted.difference(new Set(present)).union(new Set(gone))];
    },
  };
}
