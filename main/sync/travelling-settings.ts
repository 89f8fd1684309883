import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { accountRefs } from '../settings/mailbox-scope.ts';
import { type Baseline, planSyncSettings, settingsBaseline } from './planner/account-auto-sync.ts';
import { joinSettings } from './settings/first-meeting.ts';
import type { Side } from './settings/settings-conflict.ts';
import { applySyncSettings, captureSyncSettings, refFor } from './settings/sync-settings.ts';
import type { CopiedSetting } from './settings/synced-setting.ts';
import { copiedSettings, type SyncSettings } from './settings/synced-settings.ts';

type Accounts = readonly Pick<MailAccount, 'email'>[];
type Section = keyof SyncSettings;

export type TravelPlan = {
  pull: SyncSettings;
  push: SyncSettings;
  /** Made of both sides', and to be taken over by both. */
  joined: SyncSettings;
  conflicts: Section[];
};
type Meeting = {
  isFirst: boolean;
  keepsUnchanged: boolean;
  keptApart?: readonly string[] | undefined;
  accounts: Accounts;
};

/** What all devices shared until now was never compared with the copy. This tells in a baseline whether it has changed since. */
export const unshared = (hash: string | undefined) => `unshared ${hash}`;
const isUnshared = (hash: string | undefined) => hash?.startsWith('unshared ') === true;

const settings: Partial<Record<string, CopiedSetting<object>>> = copiedSettings;

/**
 * What of the settings travels in the server copy. Others stand in the document that the browser shares, too: the look of
 * the program, and all that concerns the mailboxes connected for all devices. What an old copy still has of them may be
 * long out of date, so a computer that has not seen the document yet waits for it.
 */
export function travellingSettings(profile: ProfileDocument) {
  const { managedDataKey, userId } = profile.sync ?? {};
  const isShared = Boolean(managedDataKey && userId);
  const refs = isShared ? accountRefs(profile) : new Map();
  const connected = new Set(profile.accounts.filter(({ id }) => refs.has(id)).map(refFor));
  const isWanted = (mailbox: string | undefined) => mailbox !== undefined && !connected.has(mailbox);
  const partOf = (section: string) => (connected.size > 0 ? settings[section]?.part : undefined);
  /** A share is compared under a name of its own: what was agreed on before may have been the whole setting. */
  const nameOf = (section: string) => (partOf(section) ? `${section}/unshared` : section);

  /** The sections, and of those in the document only the share of the other mailboxes. */
  function select(settings: SyncSettings | undefined = {}): SyncSettings {
    return Object.fromEntries(
      Object.entries(settings)
        .filter(([section]) => !isShared || section !== 'appearance')
        .map(([section, value]) => [section, partOf(section)?.of(value, isWanted) ?? value]),
    );
  }

  function compared(settings: SyncSettings | undefined): Record<string, object> {
    return Object.fromEntries(
      Object.entries(select(settings)).map(([section, value]) => [
        nameOf(section),
        partOf(section)?.proper?.(value) ?? value,
      ]),
    );
  }

  const baseline = (local?: SyncSettings, remote?: SyncSettings): Baseline =>
    settingsBaseline(compared(local), { ...remote, ...compared(remote) });

  /** What the copy still has from before all devices shared it is no change of theirs. */
  function withLeftovers(base: Baseline, copy: SyncSettings = {}): Baseline {
    const { remote } = baseline(undefined, copy);
    const left = Object.keys(copy).filter(
      (section) => isUnshared(base.local[nameOf(section)]) && remote[section] === base.remote[section],
    );
    const hashes = left.map((section) => [nameOf(section), remote[nameOf(section)] ?? '']);
    return { local: base.local, remote: { ...base.remote, ...Object.fromEntries(hashes) } };
  }

  return {
    /** The mailboxes whose settings travel in the document. */
    connected,
    select,
    nameOf,
    /** Of the copy also the whole, which counts again when no mailbox is connected for all devices any more. */
    baseline,

    plan(
      local: SyncSettings,
      remote: SyncSettings | undefined,
      base: Baseline | undefined,
      { isFirst, keepsUnchanged, keptApart = [], accounts }: Meeting,
    ): TravelPlan {
      const [ours, theirs] = [select(local), select(remote)];
      if (isFirst) return { pull: {}, push: {}, ...joinSettings(ours, theirs, accounts, 'browser') };
      const known = base && withLeftovers(base, remote);
      const plan = planSyncSettings(compared(local), compared(remote), known, keepsUnchanged);
      const pick = (settings: SyncSettings, isPicked: (name: string) => boolean): SyncSettings =>
        Object.fromEntries(Object.entries(settings).filter(([section]) => isPicked(nameOf(section))));
      const isKept = (name: string) => keptApart.includes(name);
      // This computer has it since they last agreed, or has never compared it.
      const isMet = (name: string) =>
        plan.conflicts.includes(name) &&
        base !== undefined &&
        (!(name in base.local) || isUnshared(base.local[name]));
      const present = baseline(local).local;
      const isUntouched = (name: string) => isMet(name) && base?.local[name] === unshared(present[name]);
      const join = (preferred: Side, isPicked: (name: string) => boolean) =>
        joinSettings(pick(ours, isPicked), pick(theirs, isPicked), accounts, preferred);
      const changed = pick(ours, (name) => plan.conflicts.includes(name) && !isMet(name));
      // A change on one side must not take away what the other has kept beside it.
      const here = join(
        'windows',
        (name) => (isMet(name) && !isUntouched(name)) || (isKept(name) && name in plan.push),
      );
      const there = join('browser', (name) => isKept(name) && name in plan.pull);
      const newer = joinSettings(
        pick(ours, isUntouched),
        pick(theirs, isUntouched),
        accounts,
        'browser',
        false,
      );
      return {
        pull: pick(theirs, (name) => name in plan.pull && !isKept(name)),
        push: pick(ours, (name) => name in plan.push && !isKept(name)),
        joined: { ...here.joined, ...there.joined, ...newer.joined },
        conflicts: [
          ...(Object.keys(changed) as Section[]),
          ...here.conflicts,
          ...there.conflicts,
          ...newer.conflicts,
        ],
      };
    },

    /** Writes selected settings into a profile. `source` are the accounts of the side that they come from. */
    takeOver(target: ProfileDocument, incoming: SyncSettings, source: Accounts): void {
      const isPart = ([section]: [string, unknown]) => partOf(section) !== undefined;
      const [shares = [], whole = []] = [true, false].map((wanted) =>
        Object.entries(incoming).filter((entry) => isPart(entry) === wanted),
      );
      applySyncSettings(target, Object.fromEntries(whole), source);
      if (shares.length === 0) return;
      const present: Partial<Record<string, object>> = captureSyncSettings(target);
      const localGroups = new Set(target.workspaceSync?.localGroupIds);
      const isLocal = (groupId: string) => localGroups.has(groupId);
      // That side says nothing of a mailbox that it lacks.
      const decided = new Set(source.map(refFor));
      const isDecided = (mailbox: string | undefined) => isWanted(mailbox) && decided.has(mailbox ?? '');
      const next = shares.map(([section, share]) => {
        const { empty } = copiedSettings[section as Section];
        return [section, partOf(section)?.into(present[section] ?? empty, share, isDecided, isLocal)];
      });
      applySyncSettings(target, Object.fromEntries(next), target.accounts);
    },
  };
}

export type TravellingSettings = ReturnType<typeof travellingSettings>;
