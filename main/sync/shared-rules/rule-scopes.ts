import { type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { isHandedOver } from '../../settings/handed-over-rules.ts';
import type { SharedMailRulesSnapshot } from './rules-client.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** A change of rules here and on the sync service that is not settled yet. */
    mailRulesPending?: PendingRules;
  }
}

/** Both halves of a change, written down before the service gets its own. */
export type PendingRules = {
  userId: string;
  baseRevision: number;
  cloud: MailRule[];
  local: MailRule[];
  /** Rules of this computer that move to the service. */
  suspended: string[];
};

/** The mailboxes of this computer that the signed-in user has connected: connection id to account id. */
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

/** What the user sees: the rules of this computer, then those of the service for mailboxes that are here too. */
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

/** A list as the user has edited it, apart into what stays here and what the service is to keep. */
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
    // A mailbox that keeps its rules here can have some of another device on the service as well.
    const isKnownThere = kept.some((rule) => rule.id === id && rule.accountId === connection);
    return isHandedOver(profile, accountId) || (isKnownThere && !shownLocal.some((rule) => rule.id === id));
  };
  const shared = edited.filter(isShared);
  const shown = new Set(visibleRules(profile, shownLocal, snapshot).map(({ id }) => id));
  const localIds = new Set(shownLocal.map(({ id }) => id));
  // What the list didn't show must not vanish with it: rules of mailboxes elsewhere, or behind a local rule's id.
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
