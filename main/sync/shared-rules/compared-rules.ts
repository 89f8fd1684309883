import { liveConnection } from '../../../shared/accounts/account.ts';
import { MAIL_RULE_LIMIT, type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { alike, hashesOf } from '../settings/agreement.ts';
import { compare } from '../settings/compare.ts';
import { fields, list } from '../settings/form.ts';
import { renamed } from '../settings/stored-settings.ts';
import { twinsIn } from '../settings/twins.ts';
import { readValues, withValues } from '../settings/values.ts';
import { comparedMailboxes, listForService, serviceRules } from './rule-scopes.ts';
import { checkedRules, type SharedMailRulesSnapshot } from './rules-client.ts';

/**
 * Compares the rules of connected mailboxes with those of the service, which applies all that it has. This computer applies the
 * others.
 */
export function compareRules(profile: ProfileDocument, snapshot: SharedMailRulesSnapshot) {
  const { mailRulesCloudAccounts = {}, accounts } = profile;
  const listed = new Map(
    [...comparedMailboxes(profile)].filter(([, id]) => snapshot.accountIds.includes(id)),
  );
  const stored = mailRules(profile.mailRules, accounts);
  const own = stored.filter(({ accountId }) => listed.has(accountId));
  const local = stored.filter((rule) => !own.includes(rule));
  const theirs = serviceRules(profile, checkedRules(snapshot), local);
  const known = mailRules(profile.mailRulesAtService, accounts);
  // After a disconnection, the service may have none of a mailbox's rules any more. Nobody has deleted them, so it gets them again.
  const isRemembered = ({ accountId: id }: MailRule) =>
    listed.has(id) &&
    (listed.get(id) === mailRulesCloudAccounts[id] ||
      known.some((rule) => rule.accountId === id && theirs.some((other) => other.id === rule.id)));
  const merged = mergedRules(own, theirs, known.filter(isRemembered));

  // New rules stay here if there is no room for them, or if the service doesn't know all kinds of rules of their mailbox.
  const isNew = ({ id }: MailRule) => !theirs.some((rule) => rule.id === id);
  const hasRoom = snapshot.rules.length - theirs.length + merged.length <= MAIL_RULE_LIMIT;
  const unknown = merged.filter(({ fromMatch }) => fromMatch && !snapshot.contactFolderRules);
  const staying = merged.filter(
    (rule) => isNew(rule) && (!hasRoom || unknown.some(({ accountId }) => accountId === rule.accountId)),
  );
  const given = merged.filter((rule) => !staying.includes(rule));

  const live = new Map(accounts.map((account) => [account.id, liveConnection(account)?.id]));
  const connected = [...Object.entries(mailRulesCloudAccounts), ...listed].filter(
    ([id, connectionId]) => live.get(id) === connectionId,
  );
  return {
    /** The complete list for the service; undefined if it has these rules already. */
    cloud: sameJson(given, theirs) ? undefined : listForService(profile, snapshot, theirs, given),
    /** What the profile stores when the service has its list. */
    kept: {
      mailRules: mergedRules(merged, stored, own),
      mailRulesAtService: [...known.filter(({ accountId }) => !listed.has(accountId)), ...theirs],
      mailRulesCloudAccounts: Object.fromEntries(connected),
    },
  };
}

/** The rules are compared like those of the server copy: each as a whole, and the order within each mailbox. */
const FORM = fields({ mailRules: list((rule) => rule) });

/** Merges two lists. What `theirs` has changed since `before` counts, and otherwise what `own` has. */
export function mergedRules(
  own: readonly MailRule[],
  theirs: readonly MailRule[],
  before: readonly MailRule[],
): MailRule[] {
  const valuesOf = (mailRules: readonly MailRule[]) => readValues(FORM, { mailRules });
  const there = valuesOf(theirs);
  const agreed = alike(hashesOf(valuesOf(before)));
  const here = valuesOf(renamed(own, twinsIn(valuesOf(own), there, agreed)));
  const { push } = compare(here, there, agreed, { chosen: 'theirs' });
  return (withValues(FORM, { mailRules: theirs }, push) as { mailRules: MailRule[] }).mailRules;
}
