import { tidyAddresses } from '../../../shared/mail/mail-address.ts';
import { isRecord } from '../../../shared/records.ts';
import { email, fail } from '../../kit/input/mail-input.ts';

const MAX_RECIPIENTS = 100;

/** Parses addresses from a list or from a text separated by commas or semicolons. */
export function recipients(value: unknown, field: string, required = false): string[] {
  if (value === undefined || value === null || value === '') {
    return required ? fail('Добавьте получателя') : [];
  }
  const entries: unknown[] = Array.isArray(value) ? value : listedAddresses(String(value));
  if (entries.length > MAX_RECIPIENTS) return fail('Не более 100 получателей');
  if (required && entries.length === 0) return fail(`Не заполнено поле ${field}`);
  return entries.map((entry) => email(isRecord(entry) ? entry.address : entry));
}

/** Lists copied from other programs may end with a semicolon. */
const listedAddresses = (text: string) => tidyAddresses(text).replace(/;\s*$/, '').split(/[,;]/);

/** For the sync service, which treats every text between two separators as an address. */
export const recipientLists = ({ to, cc, bcc }: { to?: unknown; cc?: unknown; bcc?: unknown }) => ({
  to: recipients(to, 'to', true).join(', '),
  cc: recipients(cc, 'cc').join(', '),
  bcc: recipients(bcc, 'bcc').join(', '),
});
