import { withoutAbsent } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, agreedIn, type Hashes } from '../settings/agreement.ts';
import { refFor, valuesOf } from '../settings/stored-settings.ts';
import type { Address } from '../settings/values.ts';
import { mailboxOf } from '../settings/ways.ts';
import { fingerprints } from './accounts-plan.ts';
import type { CopyAgreement } from './copy-record.ts';

/** Makes a change that the next run must not publish: one that isn't the user's, or only for this computer. */
export function changeWithoutPublishing<Result>(profile: ProfileDocument, change: () => Result): Result {
  const before = { ...profile };
  const { syncedCopy, workspaceSync } = profile;
  if (!syncedCopy) return change();
  const known = fingerprints(before.accounts);
  const result = change();
  const after = fingerprints(profile.accounts);
  const isRemoved = profile.accounts.length < before.accounts.length;
  const withoutRemoved = isRemoved ? forgetRemoved(before, profile) : (agreement: Agreement) => agreement;
  const next = <One extends CopyAgreement>(one: One): One => ({
    ...one,
    accounts: followed(one.accounts, known, after),
    settings: withoutRemoved(one.settings),
  });
  const { agreed, written } = syncedCopy;
  Object.assign(syncedCopy, withoutAbsent({ agreed: agreed && next(agreed), written: written?.map(next) }));
  if (isRemoved && workspaceSync?.agreed) {
    workspaceSync.agreed = withoutRemoved(workspaceSync.agreed);
    delete profile.sharedSettingsUnanswered;
  }
  return result;
}

function followed({ local, remote }: Agreement, before: Hashes, after: Hashes): Agreement {
  const next = Object.entries(after).filter(([address]) => before[address] === local[address]);
  return { local: { ...local, ...Object.fromEntries(next) }, remote };
}

/**
 * Returns a function that forgets what was agreed on about removed mailboxes, so that their settings don't count as deleted if
 * the mailbox returns.
 */
function forgetRemoved(before: ProfileDocument, after: ProfileDocument): (agreement: Agreement) => Agreement {
  const removed = new Set(before.accounts.map(refFor)).difference(new Set(after.accounts.map(refFor)));
  const known = valuesOf(before);
  const isRemoved = (address: Address) => removed.has(mailboxOf(address, known.get(address)) ?? '');
  return (agreement) => agreedIn(agreement, (address) => !isRemoved(address));
}
