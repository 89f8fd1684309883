import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { MailRule, MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { mailRuleVersion } from './stored-mail-rules.ts';

type Dependencies = {
  load: ProfileStore['load'];
  /** Returns the rules of this computer and of the sync service as one list. */
  readRules: () => Promise<MailRule[]>;
  mutations: Pick<MailMutationQueue, 'projectedFolder' | 'hasCatalog' | 'foldersFor'>;
  /** The last outcome of a rule, if the account's rules still have this version. */
  ruleOutcome: (ruleId: string, version: string) => MailRuleOutcome | undefined;
};

export function createMailRuleView({ load, readRules, mutations, ruleOutcome }: Dependencies) {
  /** The rules for the page: with their last outcome, and with the folder names that the page shows. */
  async function withLocalRuleOutcomes(rules: readonly MailRule[]): Promise<MailRule[]> {
    const profile = await load();
    return rules.map(({ outcome: reported, ...rule }) => {
      const account = profile.accounts.find(({ id }) => id === rule.accountId);
      const outcome = reported ?? ruleOutcome(rule.id, mailRuleVersion(profile, rule.accountId, rules));
      const destination =
        account && rule.action === 'move' && rule.destination !== undefined
          ? mutations.projectedFolder(profile, account, rule.destination)
          : undefined;
      const shown = { ...rule, ...(destination && { destination }) };
      const isLost = account !== undefined && isFolderGone(profile, account, shown);
      const latest = isLost ? withoutFolder(outcome) : outcome;
      return { ...shown, ...(latest && { outcome: latest }) };
    });
  }

  /** Based on the last known folder list. Another program may have deleted the folder since. */
  function isFolderGone(profile: ProfileDocument, account: MailAccount, rule: MailRule): boolean {
    const { action, destination } = rule;
    if (action !== 'move' || destination === undefined || !mutations.hasCatalog(account)) return false;
    return !mutations.foldersFor(profile, account).some(({ path }) => samePath(path, destination));
  }

  return {
    withLocalRuleOutcomes,
    operations: {
      async getMailRules() {
        return withLocalRuleOutcomes(await readRules());
      },
    } satisfies Partial<OperationTable>,
  };
}

function withoutFolder({ succeeded, failed, checkedAt }: Partial<MailRuleOutcome> = {}): MailRuleOutcome {
  return {
    succeeded: succeeded ?? 0,
    failed: failed ?? 0,
    error: 'Папка назначения больше недоступна. Выберите другую папку.',
    checkedAt: checkedAt ?? new Date().toISOString(),
  };
}
