import { expect, test } from 'vitest';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createMailRuleSaving } from './mail-rule-saving.ts';

test("a rule is stored with the server's folder name", async () => {
  const accounts = [validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' })];
  const { setMailRules } = createMailRuleSaving({
    ...createProfileInMemory({ accounts }),
    queue: { listingFolder: (_profile, _account, folder) => (folder === 'Работа' ? 'Проекты' : null) },
    saveRules: async (rules) => rules,
    withLocalRuleOutcomes: async (rules) => [...rules],
    notificationsChanged() {},
  });
  const rule: MailRule = { id: 'r', accountId: 'a', from: 'x', subject: '', action: 'move', enabled: true };
  const kept = await setMailRules([
    { ...rule, destination: 'Работа' },
    { ...rule, id: 's', destination: 'Новая' },
  ]);
  expect(kept.map(({ destination }) => destination)).toEqual(['Проекты', 'Новая']);
});
