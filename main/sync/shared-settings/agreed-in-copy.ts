import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { MailboxRefs } from '../settings/setting-contract.ts';
import { captureSyncSettings, refFor } from '../settings/settings-in-copy.ts';
import { hashesOf, hashOf, nameOf, wayOf } from '../settings/single-things.ts';
import type { Versions, Way } from '../settings/three-way.ts';
import { ONLY_COPIED } from '../travelling-settings.ts';
import type { WorkspaceDocument } from './sealed-settings.ts';

/**
 * What has only now come into the shared document was agreed on with the server copy until then: that tells which side has
 * changed it since. Of a mailbox that this computer shares for the first time it also tells what was deleted, here or, as the
 * document remembers, on a computer that shared it earlier.
 */
export function agreedInCopy(profile: ProfileDocument, refs: MailboxRefs, document: WorkspaceDocument) {
  const known = profile.sync?.auto?.settingsBase?.local ?? {};
  const shared = profile.workspaceSync?.accounts ?? {};
  const ids = new Map(profile.accounts.map((account) => [refs.get(account.id), refFor(account)]));
  const isNew = (way: Way) => way.some((step) => ids.has(step) && !(step in shared));
  const deletedThere = Array.isArray(document.deletedInCopy) ? document.deletedInCopy : [];

  return {
    /** The names of all that was deleted before its mailbox came into the document, which can't show it otherwise. */
    deleted(): unknown[] {
      const present = hashesOf(captureSyncSettings(profile));
      const connections = new Map([...ids].map(([id, ref]) => [ref, id]));
      const deletedHere = Object.keys(known).flatMap((name) => {
        const way = wayOf(name).map((step) => connections.get(step) ?? step);
        const isGone = !(name in present) && !ONLY_COPIED.includes(way[0] ?? '');
        return isGone && isNew(way) ? [nameOf(way)] : [];
      });
      return [...new Set([...deletedThere, ...deletedHere])];
    },

    /** With what was agreed on in the copy, where the document knows nothing of that. */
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
