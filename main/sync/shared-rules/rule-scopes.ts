import { type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { isHandedOver } from '../../settings/handed-over-rules.ts';
import type { SharedMailRulesSnapshot } from './rules-client.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** A change of local and shared rules that isn't confirmed yet. */
    mailRulesPending?: PendingRules;
  }
}

/** Both parts of a change, stored before the service receives its part. */
type PendingRules = {
  userId: string;
  baseRevision: number;
  cloud: MailRule[];
  local: MailRule[];
  /** The ids of local rules that move to the service. */
  suspended: string[];
};

/** Returns the connected mailboxes of the signed-in user: connection id to account id. */
export function connectedAccounts({ accounts, sync }: ProfileDocument): Map<string, string> {
  const own = accounts.flatMap(({ id, cloudConnection }) =>
    sync?.userId !== undefined && cloudConnection?.ownerId === sync.userId
      ? [[cloudConnection.id, id] as const]
      : [],
  );
  return new Map(own);
}

export function localRulesOf(profile: ProfileDocument): MailRule[] {
  const accounts = profile.accounts.filter(({ id }) => !isHandedOver(profile, id));
  const suspended = profile.mailRulesPending?.suspended ?? [];
  return mailRules(profile.mailRules, accounts).filter(({ id }) => !suspended.includes(id));
}

/** Returns the list for the user: local rules, then the service's rules for mailboxes of this computer. */
export function visibleRules(
  profile: ProfileDocument,
  local: readonly MailRule[],
  snapshot: SharedMailRulesSnapshot | undefined,
): MailRule[] {
  const accounts = connectedAccounts(profile);
  const shared = (snapshot?.rules ?? []).flatMap((rule) => {
    const accountId = accounts.get(rule.accountId);
    return accountId === undefined || local.some(({ id }) => id === rule.id) ? [] : [{ ...rule, accountId }];
  });
  return [...local, ...shared];
}

/** Splits an edited list into local rules and those for the service. */
export function splitRules(
  profile: ProfileDocument,
  edited: readonly MailRule[],
  shownLocal: readonly MailRule[],
  snapshot: SharedMailRulesSnapshot | undefined,
): { local: MailRule[]; shared: MailRule[]; cloud: MailRule[] } {
  const connections = new Map([...connectedAccounts(profile)].map(([connection, id]) => [id, connection]));
  const kept = snapshot ? [...snapshot.rules] : [];
  const isShared = ({ id, accountId }: MailRule) => {
    const connection = connections.get(accountId);
    if (connection === undefined || !snapshot?.accountIds.includes(connection)) return false;
    // The service can have rules of another device for a mailbox whose rules are kept here.
    const isKnownThere = kept.some((rule) => rule.id === id && rule.accountId === connection);
    return isHandedOver(profile, accountId) || (isKnownThere && !shownLocal.some((rule) => rule.id === id));
  };
  const shared = edited.filter(isShared);
  const shown = new Set(visibleRules(profile, shownLocal, snapshot).map(({ id }) => id));
  const localIds = new Set(shownLocal.map(({ id }) => id));
  // Keeps rules that the list didn't show: those of other mailboxes, and those with the id of a local rule.
  const unseen = kept.filter(
    ({ id }) => (!shown.has(id) || localIds.has(id)) && !shared.some((rule) => rule.id === id),
  );
  return {
    local: edited.filter((rule) => !isShared(rule)),
    shared,
    cloud: [
      ...shared.map((rule) => ({ ...rule, accountId: connections.get(rule.accountId) ?? '' })),
      ...unseen,
    ],
  };
}

/** Keeps the service's rules here as well, so that they go on when the mailbox is disconnected. Returns whether any changed. */
export function followService(
  profile: ProfileDocument,
  { rules, imported }: SharedMailRulesSnapshot,
): boolean {
  const accounts = connectedAccounts(profile);
  const followed = new Set(
    imported.map((id) => accounts.get(id)).filter((id = '') => isHandedOver(profile, id)),
  );
  const stored = mailRules(profile.mailRules, profile.accounts);
  const theirs = rules.flatMap(({ outcome: _, ...rule }) => {
    const accountId = accounts.get(rule.accountId);
    return accountId !== undefined && followed.has(accountId) ? [{ ...rule, accountId }] : [];
  });
  const next = [...stored.filter(({ accountId }) => !followed.has(accountId)), ...theirs];
  if (sameJson(next, stored)) return false;
  profile.mailRules = next;
  return true;
}
