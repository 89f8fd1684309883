import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { MAIL_RULE_LIMIT } from '../../shared/rules/mail-rule.ts';
import { chosenLook } from '../accounts/mail-account.ts';
import { entriesBeside, isLeftOut } from '../kit/json-changes.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { isHandedOver } from '../settings/handed-over-rules.ts';
import { accountRefs } from '../settings/mailbox-scope.ts';
import type { Baseline } from './account-auto-sync.ts';
import { withGroupsOf, withoutUnusedGroups } from './settings/account-groups.ts';
import {
  captureSyncSettings,
  changedCopy,
  normalizeSyncSettings,
  readSettings,
  refFor,
} from './settings/settings-in-copy.ts';
import {
  agreedValues,
  type Compared,
  inSingleValues,
  planSettings,
  reviewedValues,
  type SettingsPlan,
} from './settings/settings-plan.ts';
import type { SyncSettings } from './settings/synced-settings.ts';
import type { Way } from './settings/three-way.ts';

const REFERENCE = /^[0-9a-f]{64}$/;
export const ONLY_COPIED = ['mailboxes', 'mailRules', 'notificationPreferences'];

/**
 * Selects the settings that are synced in the server copy for these mailboxes. The look of the program and the settings of
 * mailboxes connected for all devices are in the shared document instead; their values in the copy may be outdated.
 * `readable` are the accounts whose look in the copy is known.
 */
export function travellingSettings(
  profile: ProfileDocument,
  accounts: readonly MailAccount[],
  readable: readonly MailAccount[] = accounts,
) {
  const { managedDataKey, userId } = profile.sync ?? {};
  const refs = managedDataKey && userId ? accountRefs(profile) : undefined;
  /** For each connected mailbox, whether this computer has shared its settings. Until then the copy counts. */
  const isInDocument = new Map(
    profile.accounts.flatMap((account) => {
      const id = refs?.get(account.id);
      return id ? [[refFor(account), id in (profile.workspaceSync?.accounts ?? {})] as const] : [];
    }),
  );
  const captured = captureSyncSettings(profile);
  const isOfBoth = new Set(accounts.map(refFor));
  const handedOver = new Set(profile.accounts.filter(({ id }) => isHandedOver(profile, id)).map(refFor));
  /** Rules that the service has taken over stay stored, but are neither shown nor counted. */
  const isInForce = (entry: unknown) => !(isRecord(entry) && handedOver.has(String(entry.accountId)));
  const own = ofBoth(captured, profile.accounts);

  /** `holders` are the accounts that the settings come from. */
  function ofBoth(settings: JsonRecord, holders: readonly MailAccount[]): Compared {
    const looks = holders
      .filter((account) => isOfBoth.has(refFor(account)))
      .map((account) => [refFor(account), chosenLook(account)]);
    const { mailRules, ...read } = normalizeSyncSettings(settings, accounts);
    const rules = mailRules && { mailRules: mailRules.filter(isInForce) };
    return { ...read, ...rules, mailboxes: Object.fromEntries(looks) };
  }

  function travels([section = '', ...way]: Way, value: unknown): boolean | 'last' {
    if (!refs || ONLY_COPIED.includes(section)) return true;
    const { criteria } = (value ?? {}) as { criteria?: { accountId?: string } };
    const mailbox = way.find((step) => REFERENCE.test(step)) ?? criteria?.accountId;
    // Settings without a mailbox are in the document. Only the list of searches is in both.
    if (mailbox === undefined) return section === 'savedSearches' && way.length === 0;
    if (!isInDocument.has(mailbox)) return true;
    return isInDocument.get(mailbox) ? false : 'last';
  }

  const termsFor = (copied: JsonRecord, copy: Compared) => ({
    travels,
    agreedElsewhere: settingsOfDocument(profile),
    isUnread: (way: Way) =>
      way[0] === 'mailboxes' ? !copy.mailboxes?.[way[1] ?? ''] : isLeftOut(copied, copy, way),
    beside: { own: entriesBeside(captured, own, isInForce), theirs: entriesBeside(copied, copy, isInForce) },
  });

  return {
    plan(
      copied: JsonRecord = {},
      base: Baseline | undefined,
      terms: { isFirst?: boolean; keepsUnchanged?: boolean; takesCopy?: boolean },
    ): SettingsPlan {
      const copy = ofBoth(copied, readable);
      // Mailboxes of the copy may be in groups of the document that aren't known on both sides yet.
      const isApart = !travels(['accountGroups'], undefined);
      const withAll = (settings: Compared, { accountGroups: others = [] }: Compared) =>
        isApart ? { ...settings, accountGroups: withGroupsOf(settings.accountGroups, others) } : settings;
      const withUsed = (changed: Compared, { accountGroups: before = [] }: Compared, local?: string[]) => {
        const { accountGroups } = changed;
        if (!isApart || !accountGroups) return changed;
        return { ...changed, accountGroups: withoutUnusedGroups(accountGroups, before, local) };
      };
      const agreed = inSingleValues(base, captured, normalizeSyncSettings(copied, accounts));
      const { pull, push, conflicts } = planSettings(withAll(own, copy), withAll(copy, own), agreed, {
        ...terms,
        ...termsFor(copied, copy),
      });
      const localGroupIds = profile.workspaceSync?.localGroupIds;
      return { pull: withUsed(pull, own, localGroupIds), push: withUsed(push, copy), conflicts };
    },

    pushed(copied: JsonRecord = {}, push: Compared): JsonRecord {
      const before = normalizeSyncSettings(copied, accounts);
      if (!push.mailRules) return changedCopy(copied, before, push);
      // Earlier versions discard a list that is too long.
      const { mailRules: beside = 0 } = entriesBeside(copied, ofBoth(copied, accounts), isInForce);
      const resting = before.mailRules?.filter((rule) => !isInForce(rule)) ?? [];
      const mailRules = [...push.mailRules, ...resting].slice(0, MAIL_RULE_LIMIT - beside);
      return changedCopy(copied, before, { ...push, mailRules });
    },

    agreed: (previous: Baseline | undefined, copied: JsonRecord | undefined, planned: Compared = {}) =>
      agreedValues(
        previous,
        { own, planned: { ...own, ...planned }, copy: ofBoth(copied ?? {}, readable) },
        travels,
      ),
    reviewed(previous: Baseline | undefined, copied: JsonRecord) {
      const copy = ofBoth(copied, accounts);
      return reviewedValues(previous, own, copy, termsFor(copied, copy));
    },
  };
}

/** Returns the settings last agreed on in the shared document, including those of disconnected mailboxes. */
function settingsOfDocument({ accounts, sync, workspaceSync }: ProfileDocument): SyncSettings {
  if (!workspaceSync || workspaceSync.ownerId !== sync?.userId) return {};
  const { applied, accounts: known = {} } = workspaceSync;
  const ids = Object.entries(known).flatMap(([connectionId, accountId]) => {
    const account = accounts.find(({ id }) => id === accountId);
    return account ? [[connectionId, refFor(account)] as const] : [];
  });
  return readSettings({ ...applied, mailSignatures: applied.signatures }, new Map(ids));
}
