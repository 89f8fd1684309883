import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { groupsWithAncestors } from '../settings/account-groups.ts';
import {
  idOf,
  type MailboxRefs,
  type Participants,
  type Place,
  readSetting,
  type SharedSetting,
  storedIn,
} from '../settings/setting-contract.ts';
import { settingsInDocument, type WorkspaceProjection } from '../settings/synced-settings.ts';
import type { Versions } from '../settings/three-way.ts';
import type { WorkspaceDocument } from './sealed-settings.ts';

export const SHARED_SETTINGS = Object.entries(settingsInDocument) as [string, SharedSetting<object>][];
const SHARED_KEYS = ['accounts' as const, ...SHARED_SETTINGS.flatMap(([, { keys }]) => keys)];

export function projectNative(profile: ProfileDocument, participants: Participants): WorkspaceProjection {
  const { refs } = participants;
  const configured = new Set(profile.configuredComposeAccounts);
  return project((_, setting) => {
    const stored = setting.own
      ? setting.own(profile, participants)
      : membersOf(profile)[setting.keys[0] ?? ''];
    return readSetting(stored, setting, { ids: refs, isShared: true, configured });
  });
}

export function projectRemote(
  document: WorkspaceDocument,
  mailboxes: ReadonlySet<string>,
): WorkspaceProjection {
  const ids = new Map([...mailboxes].map((id) => [id, id]));
  return project((name, setting) => readSetting(document[name], setting, { ids, isShared: true }));
}

/** Removes values from before sharing, where the service has newer ones. */
export function withoutSupersededLegacySettings(
  profile: ProfileDocument,
  refs: MailboxRefs,
  { base, own, theirs }: Versions<WorkspaceProjection>,
): WorkspaceProjection {
  return project((name, setting) => {
    const ours = sectionOf(own, name);
    const others = { base: sectionOf(base, name), theirs: sectionOf(theirs, name) };
    return setting.withoutOld ? setting.withoutOld(ours, others, profile, refs) : ours;
  });
}

/** Writes merged settings into a profile. Replaces whole members and mutates none of them. */
export function applyNative(
  profile: ProfileDocument,
  merged: WorkspaceProjection,
  { refs, localGroupIds }: Participants,
): void {
  const ids = new Map([...refs].map(([accountId, id]) => [id, accountId]));
  const staying = publicAccountGroups(profile).filter(({ id }) => localGroupIds.has(id));
  const place: Place = {
    profile,
    isShared: true,
    mailboxes: new Set(refs.keys()),
    isOther: (accountId) => !refs.has(accountId),
    localGroupIds: new Set(staying.map(idOf)),
  };
  for (const [name, setting] of SHARED_SETTINGS) {
    const value = sectionOf(merged, name);
    const key = setting.keys[0] ?? '';
    if (setting.keep) setting.keep(profile, value, new Set(ids.keys()));
    else {
      const incoming = setting.read(value, { ids, isShared: true }) ?? setting.empty;
      const members = membersOf(profile);
      put(members, key, setting, setting.write(storedIn(members, key, setting), incoming, place));
    }
  }
}

export function isSharedAlike(one: ProfileDocument, other: ProfileDocument): boolean {
  return SHARED_KEYS.every((key) => sameJson(one[key], other[key]));
}

/** After a reset of the service's data, returns the groups that no other device had. */
export function resetLocalGroupIds(profile: ProfileDocument, refs: MailboxRefs): Set<string> {
  const applied = new Set(profile.workspaceSync?.applied.accountGroups?.map(idOf));
  const isLocal = ({ id, accountIds }: AccountGroup) =>
    accountIds.some((accountId) => !refs.has(accountId)) || (!applied.has(id) && accountIds.length === 0);
  return groupsWithAncestors(publicAccountGroups(profile), isLocal);
}

function project(
  read: (name: string, setting: SharedSetting<object>) => object | undefined,
): WorkspaceProjection {
  const sections = SHARED_SETTINGS.map(([name, setting]) => [name, read(name, setting) ?? setting.empty]);
  return Object.fromEntries(sections);
}

function sectionOf(settings: WorkspaceProjection, name: string): object {
  return (settings as Record<string, object>)[name] ?? {};
}

/** Doesn't add empty members. */
function put(target: JsonRecord, name: string, { empty }: SharedSetting<object>, value: object): void {
  if (name in target || !sameJson(value, empty)) target[name] = value;
}
