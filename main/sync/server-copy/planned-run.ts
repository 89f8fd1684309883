import type { JsonRecord } from '../../../shared/records.ts';
import { chosenLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { setBackTo } from '../lineage.ts';
import type { SyncSession } from '../session/sync-session.ts';
import type { Agreement } from '../settings/agreement.ts';
import { refFor, settingsOf, valuesIn } from '../settings/stored-settings.ts';
import {
  type AccountsPlan,
  type AutoSyncState,
  fingerprints,
  planAccounts,
  withFormer,
} from './account-auto-sync.ts';
import { agreedBaselines, type Baselines } from './baselines.ts';
import { copiedSettings } from './copied-settings.ts';
import { type ChooseSignIn, type MailboxPlan, settleMailboxes } from './mailbox-choice.ts';
import { isOneOf, lineageOf, type OpenedCopy, type ServerCopy } from './server-copy.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Server copies that may have arrived without an answer, the newest last. */
    syncCopiesWritten?: WrittenCopy[];
  }
}

/** The state at the start of a run. The run stores nothing if any of it has changed. */
export type RunStart = { session: SyncSession; auto: AutoSyncState; generation: number };

type WrittenCopy = Omit<Baselines, 'published'> & { seal: string };

export type PlannedRun = {
  started: RunStart;
  profile: ProfileDocument;
  read: ServerCopy;
  remote: OpenedCopy;
  known: Baselines;
  accounts: MailboxPlan;
  travelling: ReturnType<typeof copiedSettings>;
  settings: ReturnType<ReturnType<typeof copiedSettings>['plan']>;
  /** The settings of the server copy after the run. */
  nextSettings: JsonRecord | undefined;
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
  // Another computer may have written a copy based on ours before our answer arrived.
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
  const travelling = settingsOfBoth(profile, accounts, remote, remote.settings, known.settingsBase);
  const settings = travelling.plan({
    isFirst: !known.base,
    keepsUnchanged: session.dataGeneration !== undefined && isPublished,
  });
  const nextSettings = travelling.pushed(settings.push);
  const settled = await settleMailboxes(
    accounts,
    {
      open: settings.open,
      of: (side, account) => travelling.look(side, side === 'here' ? settings.pull : settings.push, account),
    },
    chooseSignIn,
  );
  const unread = profile.accounts.filter((account) => isOneOf(remote.unread, account));
  settled.open.push(...unread.map(({ email }) => email.toLowerCase()));
  return { started, profile, read, remote, known, accounts: settled, travelling, settings, nextSettings };
}

function baselinesOfOlder(
  { accounts: ours }: ProfileDocument,
  { base }: AutoSyncState,
  { accounts, settings }: OpenedCopy,
  isKnown: boolean,
): Baselines {
  if (isKnown)
    return agreedBaselines(
      accounts,
      valuesIn({
        ...settings,
        mailboxes: Object.fromEntries(accounts.map((one) => [refFor(one), chosenLook(one)])),
      }),
    );
  const here = fingerprints(ours);
  const removed = Object.entries(base?.remote ?? {}).filter(([address]) => here[address] === undefined);
  return { base: { local: {}, remote: Object.fromEntries(removed) } };
}

/** Compares the settings of the mailboxes that both sides have after the run. */
function settingsOfBoth(
  profile: ProfileDocument,
  { localBefore, pull, remoteAfter }: Omit<AccountsPlan, 'differing'>,
  { unread }: OpenedCopy,
  copied: JsonRecord | undefined,
  agreed: Agreement | undefined,
) {
  const here = new Set([...Object.keys(localBefore), ...pull.map(([address]) => address)]);
  const both = remoteAfter.filter(({ email }) => here.has(email.toLowerCase()));
  const readable = both.filter((account) => !isOneOf(unread, account));
  return copiedSettings(profile, { both, readable, copied, agreed });
}

export function isSameLocal(now: ProfileDocument, { profile, accounts }: PlannedRun): boolean {
  return (
    sameJson(fingerprints(now.accounts), accounts.localBefore) &&
    sameJson(settingsOf(now), settingsOf(profile))
  );
}

/** Returns the baselines once the service has the planned copy. With `awaited`, incoming changes aren't stored here yet. */
export function agreedBy(
  { known, remote, accounts, nextSettings }: PlannedRun,
  profile: ProfileDocument,
  { awaited }: { awaited: boolean },
) {
  const { open, pull, remoteAfter } = accounts;
  const changed = awaited ? [...open, ...pull.map(([address]) => address)] : open;
  const travelling = settingsOfBoth(profile, accounts, remote, nextSettings, known.settingsBase);
  return {
    base: {
      local: withFormer(fingerprints(profile.accounts), known.base?.local, open),
      remote: withFormer(fingerprints(remoteAfter), known.base?.remote, changed),
    },
    settingsBase: travelling.agreed(),
  };
}
