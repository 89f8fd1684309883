import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { MailboxRefs } from '../settings/setting-contract.ts';
import { captureSyncSettings, refFor } from '../settings/settings-in-copy.ts';
import { hashesOf, hashOf } from '../settings/settings-plan.ts';
import { nameOf, type Versions, type Way, wayOf } from '../settings/three-way.ts';
import { ONLY_COPIED } from '../travelling-settings.ts';
import type { WorkspaceDocument } from './sealed-settings.ts';

/**
 * Settings that have just moved into the shared document were last agreed on in the server copy. Its baselines show
 * which side has changed them since, and what was deleted before the mailbox was shared, here or on another computer
 * (`deletedInCopy`).
 */
export function agreedInCopy(profile: ProfileDocument, refs: MailboxRefs, document: WorkspaceDocument) {
  const known = profile.sync?.auto?.settingsBase?.local ?? {};
  const shared = profile.workspaceSync?.accounts ?? {};
  const ids = new Map(profile.accounts.map((account) => [refs.get(account.id), refFor(account)]));
  const added = new Set([...ids.keys()].filter((id) => id !== undefined && !(id in shared)));
  const isNew = (way: Way) => way.some((step) => added.has(step));
  const deletedThere = Array.isArray(document.deletedInCopy) ? document.deletedInCopy : [];

  return {
    /** Returns the paths of all values that were deleted before their mailbox was shared. */
    deleted(): unknown[] {
      if (added.size === 0) return deletedThere;
      const present = hashesOf(captureSyncSettings(profile));
      const connections = new Map([...ids].map(([id, ref]) => [ref, id]));
      const deletedHere = Object.keys(known).flatMap((name) => {
        const way = wayOf(name).map((step) => connections.get(step) ?? step);
        const isGone = !(name in present) && !ONLY_COPIED.includes(way[0] ?? '');
        return isGone && isNew(way) ? [nameOf(way)] : [];
      });
      return [...new Set([...deletedThere, ...deletedHere])];
    },

    /** Adds the agreement in the server copy if the document has none. */
    knowing<Value>(versions: Versions<Value>, [section = '', ...rest]: Way): Versions<Value> {
      const { base, own, theirs } = versions;
      const way = [section === 'signatures' ? 'mailSignatures' : section, ...rest];
      const agreed = known[nameOf(way.map((step) => ids.get(step) ?? step))];
      const isDecided = (own !== undefined && theirs !== undefined) || isNew(way);
      const isUnheardOf = theirs === undefined && !deletedThere.includes(nameOf(way));
      if (base !== undefined || agreed === undefined || !isDecided || isUnheardOf) return versions;
      const same = [own, theirs].find((value) => value !== undefined && hashOf(value) === agreed);
      return { ...versions, base: same ?? base };
    },
  };
}
