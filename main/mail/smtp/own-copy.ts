import type { MailAccount } from '../../../shared/accounts/account.ts';
import { PRESETS } from '../../../shared/accounts/presets.ts';

const MICROSOFT_SERVER = /(?:^|\.)(?:office365|outlook|hotmail|live)\.com$/i;

/** Whether and when the provider stores a copy of sent letters in the Sent folder by itself. */
export function ownCopyOf({ provider, smtp, imap }: MailAccount): 'at once' | 'soon' | 'never' {
  if (smtp?.host === PRESETS.gmail.smtp.host && imap?.host === PRESETS.gmail.imap.host) return 'at once';
  return provider === 'outlook' || MICROSOFT_SERVER.test(smtp?.host ?? '') ? 'soon' : 'never';
}
