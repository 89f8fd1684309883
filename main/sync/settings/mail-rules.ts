import {
  mailRules as cleanRules,
  MAIL_RULE_LIMIT,
  type MailRule,
  withoutTwins,
} from '../../../shared/rules/mail-rule.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import { accountsOf, idOf, type SyncedSetting, translateEntries } from './setting-contract.ts';
import { orderedListOf, whole, within } from './three-way.ts';

const mergeRules = orderedListOf<MailRule>(whole);

export const mailRules: SyncedSetting<MailRule[]> = {
  label: 'Почтовые правила',
  empty: [],
  read: (stored, mailboxes) => translateEntries(cleanRules(stored, accountsOf(mailboxes)), mailboxes),
  merge: within(
    (versions, terms) => withoutTwins(mergeRules(versions, terms), [versions.own, versions.theirs]),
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
