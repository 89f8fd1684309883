import { expect, test } from 'vitest';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { storeMailRules } from './stored-mail-rules.ts';

test('only an account whose rules changed gets a new revision', () => {
  const accounts = ['a', 'b', 'c'].map((id) => ({ id })) as ProfileDocument['accounts'];
  const rule = (accountId: string, id: string): MailRule => ({
    id,
    accountId,
    from: 'x',
    subject: '',
    action: 'read',
    enabled: true,
  });
  const profile: ProfileDocument = { accounts };
  storeMailRules(profile, [rule('a', '1'), rule('a', '2'), rule('b', '3')]);
  const first = { ...profile.mailRuleRevisions };
  expect(Object.keys(first)).toEqual(['a', 'b']);
  storeMailRules(profile, [rule('b', '3'), rule('a', '2'), rule('a', '1')]);
  expect(profile.mailRuleRevisions?.b).toBe(first.b);
  expect(profile.mailRuleRevisions?.a).not.toBe(first.a);
  storeMailRules(profile, [rule('b', '3')]);
  expect(profile.mailRuleRevisions).toEqual({ b: first.b });
});
