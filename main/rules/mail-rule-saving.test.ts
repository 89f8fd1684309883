import { expect, test } from 'vitest';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createMailRuleSaving } from './mail-rule-saving.ts';

test('a rule is stored with the folder that the server knows, or not at all', async () => {
  const accounts = [validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' })];
  const store = createProfileInMemory({ accounts });
  const { setMailRules } = createMailRuleSaving({
    ...store,
    queue: { listingFolder: (_profile, _account, folder) => (folder === 'Работа' ? 'Проекты' : null) },
    withLocalRuleOutcomes: async (rules) => [...rules],
  });
  const rule: MailRule = { id: 'r', accountId: 'a', from: 'x', subject: '', action: 'move', enabled: true };
  await setMailRules([
    { ...rule, destination: 'Работа' },
    { ...rule, id: 's', destination: 'Новая' },
  ]);
  const stored = (await store.load()).mailRules;
  expect(stored?.map(({ destination }) => destination)).toEqual(['Проекты', 'Новая']);
  await expect(setMailRules([{ ...rule, from: '' }])).rejects.toThrow('Укажите аккаунт');
  await expect(setMailRules('x' as never)).rejects.toThrow('Допустимо до 50 правил');
  expect((await store.load()).mailRules).toEqual(stored);
});
