import { DEFAULT_APPEARANCE } from '../shared/appearance/appearance.ts';
import type { JsonRecord } from '../shared/records.ts';
import { membersOf, type ProfileDocument } from './profile/profile-document.ts';
import type { CopyRecord } from './sync/server-copy/copy-record.ts';
import { type Agreement, alike, hashesOf, hashOf, NOTHING } from './sync/settings/agreement.ts';
import { refFor, renamed, valuesIn } from './sync/settings/stored-settings.ts';
import { mailboxOf } from './sync/settings/ways.ts';
import type { SharedSettingsRecord } from './sync/shared-settings/shared-settings-record.ts';

/** Returns a stored profile, and the parked profiles in it, in the present form. */
export function fromEarlierVersion(stored: ProfileDocument): ProfileDocument {
  const profile = withRulesAtService(withAgreements(withSettingsByAccount(stored)));
  const parked = Object.entries(profile.savedSyncProfiles ?? {});
  if (parked.length === 0) return profile;
  const savedSyncProfiles = parked.map(([owner, saved]) => [owner, fromEarlierVersion(saved)]);
  return { ...profile, savedSyncProfiles: Object.fromEntries(savedSyncProfiles) };
}

/** Where earlier versions kept the settings of connected mailboxes, by the id of the connection, and where they are now. */
const MOVED = {
  sharedFolderAppearances: 'folderAppearances',
  sharedExternalImagePreferences: 'externalImagePreferences',
  sharedMailboxAppearance: 'mailboxAppearance',
  sharedSenderDisplayNames: 'senderDisplayNames',
};
type Shared = { entries?: JsonRecord; migrated?: string[] };

function withSettingsByAccount(stored: ProfileDocument): ProfileDocument {
  const { sharedPortableAppearance, ...profile } = membersOf(stored);
  for (const [former, name] of Object.entries(MOVED)) {
    if (!profile[former]) continue;
    const { entries = {}, migrated = [] } = profile[former] as Shared;
    const settings = { ...(profile[name] as JsonRecord | undefined) };
    for (const { id, cloudConnection } of stored.accounts ?? []) {
      const connection = cloudConnection?.id ?? '';
      if (migrated.includes(connection)) delete settings[id];
      if (Object.hasOwn(entries, connection)) settings[id] = entries[connection];
    }
    profile[name] = settings;
    delete profile[former];
  }
  const { migrated, preferences } = (sharedPortableAppearance ?? {}) as Shared & { preferences?: object };
  if (migrated) profile.appearance = { ...DEFAULT_APPEARANCE, ...stored.appearance, ...preferences };
  return profile as object as ProfileDocument;
}

/** Earlier versions kept the last agreement with the server copy in the session, and after a sign-out beside it. */
type FormerRecord = Pick<CopyRecord, 'revision' | 'dataGeneration'> & {
  base?: Agreement;
  settingsBase?: Agreement;
};

function withAgreements(stored: ProfileDocument): ProfileDocument {
  const { syncCopiesSeen, syncCopiesWritten, syncBaselines, ...profile } = membersOf(stored);
  if (!syncCopiesSeen) return stored;
  const { auto, ...session } = stored.sync ?? {};
  const inSession: FormerRecord = { ...session, ...auto };
  const former = inSession.base ? inSession : ((syncBaselines ?? {}) as FormerRecord);
  const { base: accounts, settingsBase: settings = NOTHING, revision, dataGeneration } = former;
  const syncedCopy = accounts && {
    agreed: { accounts, settings },
    lineage: syncCopiesSeen,
    revision,
    dataGeneration,
  };
  const here = new Set(stored.accounts.map(refFor));
  const { sharedSettingsUnanswered } = stored;
  return {
    ...(profile as object as ProfileDocument),
    ...inPresentForm({ syncedCopy, workspaceSync: sharedRecord(stored), sharedSettingsUnanswered }, here),
  };
}

/** The first versions kept the settings that they had agreed on with the browser, not their hashes. */
type FormerSharedRecord = { applied?: JsonRecord; accounts?: Record<string, string> };

function sharedRecord({ workspaceSync, accounts }: ProfileDocument): SharedSettingsRecord | undefined {
  if (!workspaceSync) return undefined;
  const {
    applied,
    accounts: known = {},
    ...record
  } = workspaceSync as SharedSettingsRecord & FormerSharedRecord;
  const refs = new Map(accounts.map((account) => [account.cloudConnection?.id, refFor(account)]));
  const { signatures: mailSignatures, ...settings } = renamed(applied ?? {}, refs);
  const agreed = applied && alike(hashesOf(valuesIn({ ...settings, mailSignatures })));
  return { mailboxes: Object.keys(known), ...(agreed && { agreed }), ...record };
}

const THERE = hashOf(true);
const ENTRY = /(?:^railFavoriteAccounts|\n(?:accountIds|senders|domains))\n(.+)$/;

/**
 * Earlier versions agreed that an entry of a list of names is `true`, not its name. They also remembered the settings of removed
 * mailboxes, which would count as deleted if the mailbox returns.
 */
function inPresentForm(agreements: object, mailboxes: ReadonlySet<string>): object {
  return JSON.parse(JSON.stringify(agreements), (address: string, hash: unknown) => {
    const mailbox = mailboxOf(address);
    if (mailbox !== undefined && !mailboxes.has(mailbox)) return undefined;
    return hash === THERE ? hashOf(ENTRY.exec(address)?.[1] ?? true) : hash;
  });
}

/** Earlier versions kept copies of the rules that the service applies, but didn't note which rules it had. */
function withRulesAtService(stored: ProfileDocument): ProfileDocument {
  const { mailRulesCloudAccounts: mailboxes, mailRules = [] } = stored;
  if (!mailboxes || stored.mailRulesAtService) return stored;
  return { ...stored, mailRulesAtService: mailRules.filter((rule) => mailboxes[rule?.accountId]) };
}
