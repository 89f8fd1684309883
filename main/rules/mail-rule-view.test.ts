import { expect, test } from 'vitest';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createMailRuleView } from './mail-rule-view.ts';

test("rules are shown with the page's folder names and their last outcome, or as lacking their folder", async () => {
  const accounts = [validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' })];
  const { load } = createProfileInMemory({ accounts, mailRuleRevisions: { a: 'second' } });
  const rule: MailRule = { id: 'r', accountId: 'a', from: 'x', subject: '', action: 'move', enabled: true };
  const outcome = { succeeded: 1, failed: 0, checkedAt: '2025-07-01T00:00:00.000Z' };
  const shared = { ...outcome, succeeded: 5 };
  const { operations } = createMailRuleView({
    load,
    readRules: async () => [
      { ...rule, destination: 'Проекты' },
      { ...rule, id: 'l', destination: 'Покупки' },
      { ...rule, id: 's', action: 'read', outcome: shared },
    ],
    mutations: {
      projectedFolder: (_profile, _account, folder) => (folder === 'Проекты' ? 'Работа' : folder),
      hasCatalog: () => true,
      foldersFor: () => [{ path: 'Работа' }] as MailFolder[],
    },
    ruleOutcome: (_id, version) => (version === 'second' ? outcome : undefined),
  });
  expect(await operations.getMailRules()).toEqual([
    { ...rule, destination: 'Работа', outcome },
    {
      ...rule,
      ...{ id: 'l', destination: 'Покупки' },
      outcome: { ...outcome, error: 'Папка назначения больше недоступна. Выберите другую папку.' },
    },
    { ...rule, id: 's', action: 'read', outcome: shared },
  ]);
});
