export type MailRuleOutcome = { succeeded: number; failed: number; error?: string; checkedAt: string };

export type MailRule = {
  id: string;
  accountId: string;
  from: string;
  subject: string;
  enabled: boolean;
  action: 'read' | 'archive' | 'spam' | 'move';
  /** Only for a move. */
  destination?: string;
  /** Set on a contact's folder rule: the whole address must match. */
  fromMatch?: 'address';
  outcome?: MailRuleOutcome;
};
