import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  queue: Pick<MailMutationQueue, 'listingFolder'>;
  /** Returns the rules in the form that the page shows. */
  withLocalRuleOutcomes: (rules: readonly MailRule[]) => Promise<MailRule[]>;
  /** Checks and stores the rules, here or on the sync service. */
  saveRules: (rules: MailRule[]) => Promise<MailRule[]>;
  notificationsChanged: () => void;
};

export function createMailRuleSaving(dependencies: Dependencies) {
  const { load, queue, withLocalRuleOutcomes, saveRules, notificationsChanged } = dependencies;

  /** Stored rules use the server's present folder names. They are updated when a queued rename is done. */
  async function withServerFolders(rules: MailRule[]): Promise<MailRule[]> {
    if (!Array.isArray(rules)) return rules;
    const profile = await load();
    return rules.map((rule) => {
      const account = profile.accounts.find(({ id }) => id === rule?.accountId);
      if (!account || rule.action !== 'move' || typeof rule.destination !== 'string') return rule;
      return {
        ...rule,
        destination: queue.listingFolder(profile, account, rule.destination) ?? rule.destination,
      };
    });
  }

  return {
    async setMailRules(rules) {
      const saved = await saveRules(await withServerFolders(rules));
      notificationsChanged();
      return withLocalRuleOutcomes(saved);
    },
  } satisfies Partial<OperationTable>;
}
