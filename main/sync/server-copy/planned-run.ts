import { withLookOf } from '../../accounts/mail-account.ts';
import type { CarryMailbox } from '../../accounts/released-mailbox.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { eventSince, type SyncEvent } from '../lineage.ts';
import type { AutoSyncState, SyncSession } from '../session/sync-session.ts';
import { agreementAfter, hashesOf } from '../settings/agreement.ts';
import { refFor, settingsOf, valuesIn, valuesOf } from '../settings/stored-settings.ts';
import { labelsOf, sectionOf } from '../settings/synced-settings.ts';
import type { Address } from '../settings/values.ts';
import { mailboxOf } from '../settings/ways.ts';
import { agreedAccounts, emailOf, fingerprints, planAccounts } from './accounts-plan.ts';
import { type CopyContent, copiedSettings, isLook, settingsIn } from './copied-settings.ts';
import { type CopyAgreement, NEVER_AGREED } from './copy-record.ts';
import { isOneOf, type OpenedCopy } from './server-copy.ts';
import type { ChooseSignIn } from './sign-in-choice.ts';
import { takeAccounts } from './taken-accounts.ts';

type PlannedRun = {
  /** The server copy after the run. */
  next: OpenedCopy;
  changesCopy: boolean;
  changesProfile: boolean;
  /** The settings that the profile takes over. */
  sections: string[];
  /** What the user must decide. Everything else is synced. */
  questions: Partial<AutoSyncState>;
  /** Returns whether a profile still has the accounts and settings that were compared. */
  isSameLocal(profile: ProfileDocument): boolean;
  store(profile: ProfileDocument, carryMailbox: CarryMailbox): void;
  /** Returns the agreement once the service has the copy. `isStored`: the profile has taken over its part. */
  newAgreement(profile: ProfileDocument, isStored: boolean): CopyAgreement;
};

/** Compares a profile with the server copy. */
export async function planRun(
  profile: ProfileDocument,
  { dataGeneration }: SyncSession,
  revision: number,
  remote: OpenedCopy,
  chooseSignIn: ChooseSignIn,
): Promise<PlannedRun> {
  const { syncedCopy } = profile;
  const { lineage, unread } = remote;
  // Another computer may have written a copy based on ours before our answer arrived.
  const written = syncedCopy?.written?.findLast(({ seal }) => lineage.includes(seal));
  const event = eventSince(syncedCopy, { revision, lineage, dataGeneration });
  const known = event ? agreedAfter(event, profile, remote) : (written ?? syncedCopy?.agreed ?? NEVER_AGREED);

  // Mailboxes that only another version can read in the copy aren't compared.
  const ours = profile.accounts.filter((account) => !isOneOf(unread, account));
  const accounts = await planAccounts(ours, remote.accounts, known.accounts, chooseSignIn);
  const unknown = profile.accounts.filter((account) => isOneOf(unread, account)).map(emailOf);
  const pulled = accounts.pull.map(emailOf);

  const here = new Set([...ours.map(emailOf), ...pulled]);
  const compared = (now: ProfileDocument, copy: CopyContent) => {
    const both = copy.accounts.filter((account) => here.has(emailOf(account)));
    return copiedSettings(now, { ...copy, accounts: both }, known.settings);
  };
  const travelling = compared(profile, { accounts: accounts.remoteAfter, settings: remote.settings });
  const { pull, isPulled, open, settings, looks } = travelling.plan({ isFirst: known === NEVER_AGREED });
  const next = {
    ...remote,
    settings,
    accounts: accounts.remoteAfter.map((account) => withLookOf(account, looks[refFor(account)] ?? account)),
  };

  return {
    next,
    changesCopy:
      !sameJson(fingerprints(next.accounts), fingerprints(remote.accounts)) ||
      !sameJson(settings, remote.settings ?? {}),
    changesProfile: accounts.pull.length > 0 || isPulled,
    sections: [...new Set(pull.map(([address]) => sectionOf(address)))],
    questions: questionsAbout(open, profile),
    isSameLocal: (now) =>
      sameJson(fingerprints(now.accounts), fingerprints(profile.accounts)) &&
      sameJson(settingsOf(now), settingsOf(profile)),
    store(target, carryMailbox) {
      takeAccounts(target, accounts.pull, carryMailbox);
      travelling.store(target, pull);
    },
    newAgreement(now, isStored) {
      const differing = [...accounts.open, ...unknown, ...(isStored ? [] : pulled)];
      return {
        accounts: agreedAccounts(known.accounts, now.accounts, next.accounts, differing),
        settings: compared(now, next).newAgreement(),
      };
    },
  };
}

function agreedAfter(event: SyncEvent, profile: ProfileDocument, remote: OpenedCopy): CopyAgreement {
  const here = fingerprints(profile.accounts);
  const own = hashesOf(valuesOf(profile));
  // What only this computer has stays, and is published once it's changed.
  if (event === 'reset')
    return { accounts: { local: here, remote: {} }, settings: { local: own, remote: {} } };
  const former = Object.entries(profile.syncedCopy?.agreed?.accounts.remote ?? {});
  const removed = Object.fromEntries(former.filter(([address]) => here[address] === undefined));
  return {
    // After a backup the mail servers decide about sign-ins, and a mailbox that was removed here doesn't return.
    accounts: { local: {}, remote: removed },
    settings: agreementAfter(event, own, hashesOf(valuesIn(settingsIn(remote)))),
  };
}

function questionsAbout(open: readonly Address[], { accounts }: ProfileDocument): Partial<AutoSyncState> {
  if (open.length === 0) return {};
  const mailboxes = open.filter(isLook).map((address) => mailboxOf(address));
  const asked = accounts.filter((account) => mailboxes.includes(refFor(account)));
  return {
    status: 'conflict',
    conflicts: asked.map(({ email }) => email).sort(),
    settingsConflicts: labelsOf(open.filter((address) => !isLook(address))),
  };
}
