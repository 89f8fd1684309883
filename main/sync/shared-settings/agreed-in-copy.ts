import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { MailboxRefs } from '../settings/setting-contract.ts';
import { refFor } from '../settings/settings-in-copy.ts';
import { hashOf } from '../settings/single-things.ts';
import type { Choose } from '../settings/three-way.ts';

/**
 * What has only now come into the shared document was agreed on with the server copy until then: that tells which side has
 * changed it since. Of a mailbox that this computer shares for the first time it also tells what was deleted here.
 */
export function knowingTheCopy(profile: ProfileDocument, refs: MailboxRefs, choose: Choose): Choose {
  const known = profile.sync?.auto?.settingsBase?.local ?? {};
  const shared = profile.workspaceSync?.accounts ?? {};
  const ids = new Map(profile.accounts.map((account) => [refs.get(account.id), refFor(account)]));

  return (versions, name) => {
    const { base, own, web } = versions;
    if (base !== undefined || web === undefined) return choose(versions, name);
    const way = name.replace(/^signatures\n/, 'mailSignatures\n').split('\n');
    const agreed = known[way.map((step) => ids.get(step) ?? step).join('\n')];
    const isNew = way.some((step) => ids.has(step) && !(step in shared));
    if (agreed === undefined || (own === undefined && !isNew)) return choose(versions, name);
    const same = [own, web].find((value) => value !== undefined && hashOf(value) === agreed);
    return choose({ ...versions, base: same ?? base }, name);
  };
}
