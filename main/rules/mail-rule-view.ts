import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { MailRule, MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import type { MailMutationQueue } from '../changes/mail-mutation.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { mailRuleVersion } from './stored-mail-rules.ts';

type Dependencies = {
  load: ProfileStore['load'];
  /** The rules of this computer and of the sync service as one list. */
  readRules: () => Promise<MailRule[]>;
  mutations?: Pick<MailMutationQueue, 'projectedFolder'>;
  /** What a rule did when it was last applied, if the account's rules are still those of that version. */
  ruleOutcome?: (ruleId: string, version: string) => MailRuleOutcome | undefined;
};

export function createMailRuleView({ load, readRules, mutations, ruleOutcome }: Dependencies) {
  /** The rules as the page shows them: with their last outcome, and folders under the names the page knows. */
  async function withLocalRuleOutcomes(rules: readonly MailRule[]): Promise<MailRule[]> {
    const profile = await load();
    return rules.map(({ outcome: reported, ...rule }) => {
      const account = profile.accounts.find(({ id }) => id === rule.accountId);
      const outcome = reported ?? ruleOutcome?.(rule.id, mailRuleVersion(profile, rule.accountId, rules));
      const destination =
        account && rule.action === 'move' && rule.destination !== undefined
          ? mutations?.projectedFolder(profile, account, rule.destination)
          : undefined;
      return { ...rule, ...(destination && { destination }), ...(outcome && { outcome }) };
    });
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
