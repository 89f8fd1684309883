import { mailRules as cleanRules, type MailRule } from '../../../shared/rules/mail-rule.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import {
  accountsOf,
  idOf,
  type ProfilePlace,
  type SyncedSetting,
  translateEntries,
  withOtherEntries,
} from './setting-contract.ts';
import { listOf, whole } from './three-way.ts';

export const mailRules: SyncedSetting<MailRule[]> = {
  label: 'Почтовые правила',
  empty: [],
  read: (stored, mailboxes) => translateEntries(cleanRules(stored, accountsOf(mailboxes)), mailboxes),
  merge: listOf<MailRule>(whole, idOf),
  write(stored, incoming, { profile, isOther }: ProfilePlace) {
    const ids = new Set(incoming.map(idOf));
    const stays = ({ id, accountId }: MailRule) => isOther(accountId) && !ids.has(id);
    const rules = withOtherEntries(cleanRules(stored, profile.accounts), incoming, stays);
    const checked = cleanRules(rules, profile.accounts, true);
    storeMailRules(profile, checked);
    return checked;
  },
};
