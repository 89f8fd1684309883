import { mailRules as cleanRules, MAIL_RULE_LIMIT, type MailRule } from '../../../shared/rules/mail-rule.ts';
import { sameJson } from '../../kit/json-document.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import { accountsOf, idOf, type SyncedSetting, translateEntries } from './setting-contract.ts';
import { listOf, type Versions, whole, within } from './three-way.ts';

const mergeRules = listOf<MailRule>(whole, idOf);

export const mailRules: SyncedSetting<MailRule[]> = {
  label: 'Почтовые правила',
  empty: [],
  read: (stored, mailboxes) => translateEntries(cleanRules(stored, accountsOf(mailboxes)), mailboxes),
  merge: within(
    (versions, terms) => withoutTwins(mergeRules(versions, terms), versions),
    (rules, beside) => rules.length + beside <= MAIL_RULE_LIMIT,
  ),
  write(stored, incoming, { profile, isOther }) {
    const ids = new Set(incoming.map(idOf));
    const staying = cleanRules(stored, profile.accounts).filter(
      ({ id, accountId }) => !ids.has(id) && isOther(accountId),
    );
    storeMailRules(profile, [...incoming, ...staying]);
    return profile.mailRules ?? [];
  },
};

/** Two computers may have made the same rule. One that a person has twice on one of them is left alone. */
function withoutTwins(rules: readonly MailRule[], { own, theirs }: Versions<MailRule[]>): MailRule[] {
  const isIn = (list: readonly MailRule[], rule: MailRule) => list.some(({ id }) => id === rule.id);
  return rules.filter((rule, index) => {
    const twins = rules.slice(0, index).filter((other) => sameJson({ ...other, id: rule.id }, rule));
    return !twins.some((twin) => ![own, theirs].some((list) => isIn(list, twin) && isIn(list, rule)));
  });
}
