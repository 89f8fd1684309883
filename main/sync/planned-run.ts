import { isDeepStrictEqual } from 'node:util';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { type Baselines, lostBaselines } from './kept-baselines.ts';
import { isSetBack } from './lineage.ts';
import type { MailboxPlan } from './mailbox-choice.ts';
import {
  type AutoSyncState,
  type Baseline,
  fingerprints,
  planAutoSync,
} from './planner/account-auto-sync.ts';
import { lineageOf, type OpenedCopy, type ServerCopy } from './server-copy.ts';
import { applySyncSettings, captureSyncSettings } from './settings/sync-settings.ts';
import type { SyncSettings } from './settings/synced-settings.ts';
import type { SyncSession } from './sync-session.ts';
import { type TravellingSettings, type TravelPlan, travellingSettings } from './travelling-settings.ts';

/** What one attempt started from. Nothing of it is stored once any of this has changed. */
export type Attempt = { session: SyncSession; auto: AutoSyncState; generation: number };

/** A server copy of this computer's, and what it agrees with. */
export type WrittenCopy = Omit<Baselines, 'published'> & { seal: string };

/** What one run is to carry over, and all that this was decided by. */
export type PlannedRun = {
  started: Attempt;
  profile: ProfileDocument;
  local: { accounts: Record<string, string>; settings: SyncSettings };
  read: ServerCopy;
  remote: OpenedCopy;
  /** What both sides last agreed on. */
  known: Baselines;
  accounts: MailboxPlan;
  settings: TravelPlan;
  travelling: TravellingSettings;
};

export function planRun(
  profile: ProfileDocument,
  started: Attempt,
  read: ServerCopy,
  remote: OpenedCopy,
): PlannedRun {
  const { session, auto } = started;
  const lineage = lineageOf(remote, read);
  // Another computer may have gone on from our copy before we learnt that it had arrived.
  const written = profile.syncCopiesWritten?.findLast(({ seal }) => lineage.includes(seal));
  const isOlder =
    read.revision < (session.revision ?? 0) ||
    isSetBack(profile.syncCopiesSeen, lineage, { hasAllMarks: false });
  const known: Baselines = isOlder ? lostBaselines(profile, auto) : (written ?? auto);
  const isFirst = !known.base;
  const isPublished = Boolean(written ?? auto.published);
  const plan = planAutoSync(profile.accounts, remote.accounts, known.base, isPublished);
  const accounts: MailboxPlan = { ...plan, open: [] };
  const local = { accounts: accounts.localBefore, settings: captureSyncSettings(profile) };
  const travelling = travellingSettings(profile);
  const settings = travelling.plan(local.settings, remote.settings, known.settingsBase, {
    isFirst,
    keepsUnchanged: session.dataGeneration !== undefined && isPublished,
    keptApart: auto.keptApart,
    accounts: accounts.remoteAfter,
  });
  return { started, profile, local, read, remote, known, accounts, settings, travelling };
}

/** The sections of the settings that this computer takes over. */
export const incomingSections = ({ settings: { pull, joined } }: PlannedRun): string[] =>
  Object.keys({ ...pull, ...joined });

export function isSameLocal(profile: ProfileDocument, { local }: PlannedRun): boolean {
  return (
    isDeepStrictEqual(fingerprints(profile.accounts), local.accounts) &&
    isDeepStrictEqual(captureSyncSettings(profile), local.settings)
  );
}

/** The pushed sections take the place of the server's, but entries of accounts that this computer lacks stay. */
export function settingsAfterPush(run: PlannedRun): SyncSettings | undefined {
  const { profile, remote, travelling } = run;
  const { push, joined } = run.settings;
  const { remoteAfter } = run.accounts;
  if (Object.keys({ ...push, ...joined }).length === 0) return remote.settings;
  const { configuredComposeAccounts } = profile;
  const scratch: ProfileDocument = {
    accounts: structuredClone(remoteAfter),
    ...(configuredComposeAccounts && { configuredComposeAccounts: remoteAfter.map(({ id }) => id) }),
  };
  if (remote.settings) applySyncSettings(scratch, remote.settings, remote.accounts);
  travelling.takeOver(scratch, push, profile.accounts);
  travelling.takeOver(scratch, joined, remoteAfter);
  return captureSyncSettings(scratch);
}

/** What both sides agree on as soon as the copy with these settings has arrived, before anything is taken over here. */
export function agreedByWriting(
  run: PlannedRun,
  nextSettings: SyncSettings | undefined,
): Required<Pick<WrittenCopy, 'base' | 'settingsBase'>> {
  const { local, known, accounts, travelling } = run;
  const agreed = agreedOn(run, local.accounts, travelling.baseline(local.settings, nextSettings));
  const pulled = accounts.pull.map(([address]) => address);
  const incoming = incomingSections(run).map(travelling.nameOf);
  // What is still to be taken over here stays a change of the other side.
  return {
    base: withFormer(agreed.base, known.base, pulled, ['remote']),
    settingsBase: withFormer(agreed.settingsBase, known.settingsBase, incoming, ['remote']),
  };
}

/** What both sides agree on. What is left to the user, or to a mail server, stays as it was. */
export function agreedOn(
  { known, accounts, settings, travelling }: PlannedRun,
  local: Baseline['local'],
  settingsBase: Baseline,
): Required<Pick<WrittenCopy, 'base' | 'settingsBase'>> {
  const base = { local, remote: fingerprints(accounts.remoteAfter) };
  return {
    base: withFormer(base, known.base, accounts.open),
    settingsBase: withFormer(settingsBase, known.settingsBase, settings.conflicts.map(travelling.nameOf)),
  };
}

function withFormer(
  baseline: Baseline,
  former: Baseline | undefined,
  names: readonly string[],
  sides: readonly (keyof Baseline)[] = ['local', 'remote'],
): Baseline {
  const next = { ...baseline };
  for (const side of sides) {
    const settled = Object.entries(next[side]).filter(([name]) => !names.includes(name));
    const before = Object.entries(former?.[side] ?? {}).filter(([name]) => names.includes(name));
    next[side] = Object.fromEntries([...settled, ...before]);
  }
  return next;
}
