import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { MailboxRefs } from '../settings/setting-contract.ts';
import { captureSyncSettings, refFor } from '../settings/settings-in-copy.ts';
import { hashesOf, hashOf } from '../settings/single-things.ts';
import type { Choose } from '../settings/three-way.ts';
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
  const isNew = (way: string[]) => way.some((step) => ids.has(step) && !(step in shared));
  const deletedThere = Array.isArray(document.deletedInCopy) ? document.deletedInCopy : [];

  return {
    /** The names of all that was deleted before its mailbox came into the document, which can't show it otherwise. */
    deleted(): unknown[] {
      const present = hashesOf(captureSyncSettings(profile));
      const connections = new Map([...ids].map(([id, ref]) => [ref, id]));
      const deletedHere = Object.keys(known).flatMap((name) => {
        const way = name.split('\n').map((step) => connections.get(step) ?? step);
        const isGone = !(name in present) && !ONLY_COPIED.includes(way[0] ?? '');
        return isGone && isNew(way) ? [way.join('\n')] : [];
      });
      return [...new Set([...deletedThere, ...deletedHere])];
    },

    knowing(choose: Choose): Choose {
      return (versions, name) => {
        const { base, own, theirs } = versions;
        const place = name.replace(/^signatures\n/, 'mailSignatures\n');
        const way = place.split('\n');
        const agreed = known[way.map((step) => ids.get(step) ?? step).join('\n')];
        const isDecided = (own !== undefined && theirs !== undefined) || isNew(way);
        const isUnheardOf = theirs === undefined && !deletedThere.includes(place);
        if (base !== undefined || agreed === undefined || !isDecided || isUnheardOf)
          return choose(versions, name);
        const same = [own, theirs].find((value) => value !== undefined && hashOf(value) === agreed);
        return choose({ ...versions, base: same ?? base }, name);
      };
    },
  };
}
