import { operation } from '../bridge/operation.ts';
import type { MailRule } from './mail-rule.ts';

/** The whole list is read and saved at once. */
export const ruleOperations = {
  getMailRules: operation<void, MailRule[]>(),
  setMailRules: operation<MailRule[], MailRule[]>(),
};
