import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { JsonRecord } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { type AccountsPlan, type AutoSyncState, fingerprints, planAccounts } from './account-auto-sync.ts';
import { alikeOn, type Baselines } from './baselines.ts';
import { setBackTo } from './lineage.ts';
import { type ChooseSignIn, type MailboxPlan, settleMailboxes } from './mailbox-choice.ts';
import { isOneOf, lineageOf, type OpenedCopy, type ServerCopy } from './server-copy.ts';
import { captureSyncSettings, normalizeSyncSettings } from './settings/settings-in-copy.ts';
import type { SettingsPlan } from './settings/single-things.ts';
import type { SyncSession } from './sync-session.ts';
import { travellingSettings } from './travelling-settings.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Copies on the sync service that may have arrived without an answer, the newest last. */
    syncCopiesWritten?: WrittenCopy[];
  }
}

/** What a run started from. Nothing of it is stored once any of this has changed. */
export type RunStart = { session: SyncSession; auto: AutoSyncState; generation: number };

/** A server copy of this computer's, and what it agrees with. */
export type WrittenCopy = Omit<Baselines, 'published'> & { seal: string };

/** What one run is to carry over, and all that this was decided by. */
export type PlannedRun = {
  started: RunStart;
  profile: ProfileDocument;
  read: ServerCopy;
  remote: OpenedCopy;
  /** What both sides last agreed on. */
  known: Baselines;
  accounts: MailboxPlan;
  settings: SettingsPlan;
};

export async function planRun(
  profile: ProfileDocument,
  started: RunStart,
  read: ServerCopy,
  remote: OpenedCopy,
  chooseSignIn: ChooseSignIn,
): Promise<PlannedRun> {
  const { session, auto } = started;
  const lineage = lineageOf(remote, read);
  // Another computer may have gone on from our copy before we learnt that it had arrived.
  const written = profile.syncCopiesWritten?.findLast(({ seal }) => lineage.includes(seal));
  const setBack = setBackTo(
    { revision: session.revision, lineage: profile.syncCopiesSeen },
    { revision: read.revision, lineage },
  );
  const known: Baselines = setBack
    ? baselinesOfOlder(profile, auto, remote, setBack === 'known')
    : (written ?? auto);
  const isPublished = Boolean(written ?? auto.published);
  const accounts = planAccounts(profile.accounts, remote.accounts, known.base, isPublished);
  const settings = travellingSettings(profile, accountsOfBoth(accounts)).plan(
    remote.settings,
    known.settingsBase,
    {
      isFirst: !known.base,
      keepsUnchanged: session.dataGeneration !== undefined && isPublished,
    },
  );
  const settled = await settleMailboxes(accounts, settings, chooseSignIn);
  const unread = profile.accounts.filter((account) => isOneOf(remote.unread, account));
  settled.open.push(...unread.map(({ email }) => email.toLowerCase()));
  return { started, profile, read, remote, known, accounts: settled, settings };
}

/** The service has lost its newest copies. A mailbox that was removed here doesn't come back with one that is unknown here. */
function baselinesOfOlder(
  { accounts: ours }: ProfileDocument,
  { base }: AutoSyncState,
  { accounts, settings }: OpenedCopy,
  isKnown: boolean,
): Baselines {
  if (isKnown) return alikeOn(accounts, settings && normalizeSyncSettings(settings, accounts));
  const here = fingerprints(ours);
  const removed = Object.entries(base?.remote ?? {}).filter(([address]) => here[address] === undefined);
  return { base: { local: {}, remote: Object.fromEntries(removed) } };
}

/** The mailboxes that this computer and the copy both have after the run, as they are in the copy. */
export function accountsOfBoth({
  localBefore,
  pull,
  remoteAfter,
}: Omit<AccountsPlan, 'differing'>): MailAccount[] {
  const here = new Set([...Object.keys(localBefore), ...pull.map(([address]) => address)]);
  return remoteAfter.filter(({ email }) => here.has(email.toLowerCase()));
}

/** Whether nothing that travels has changed here since the run was planned. */
export function isSameLocal(now: ProfileDocument, { profile, accounts }: PlannedRun): boolean {
  return (
    isDeepStrictEqual(fingerprints(now.accounts), accounts.localBefore) &&
    isDeepStrictEqual(captureSyncSettings(now), captureSyncSettings(profile))
  );
}

/**
 * What both sides agree on as soon as the copy with these settings has arrived. What is still to be taken over here, as
 * `awaited` says, stays a change of the other side. What is left to the user, or to a mail server, stays as it was.
 */
export function agreedBy(
  { known, accounts, settings }: PlannedRun,
  profile: ProfileDocument,
  nextSettings: JsonRecord | undefined,
  { awaited }: { awaited: boolean },
) {
  const { open, pull, remoteAfter } = accounts;
  const changed = awaited ? [...open, ...pull.map(([address]) => address)] : open;
  const travelling = travellingSettings(profile, accountsOfBoth(accounts));
  return {
    base: {
      local: withFormer(fingerprints(profile.accounts), known.base?.local, open),
      remote: withFormer(fingerprints(remoteAfter), known.base?.remote, changed),
    },
    settingsBase: travelling.agreed(known.settingsBase, nextSettings, awaited ? settings.pull : {}),
  };
}

function withFormer(
  hashes: Record<string, string>,
  former: Record<string, string> = {},
  names: readonly string[],
): Record<string, string> {
  const settled = Object.entries(hashes).filter(([name]) => !names.includes(name));
  return Object.fromEntries([...settled, ...Object.entries(former).filter(([name]) => names.includes(name))]);
}
