import { isRecord } from '../../../shared/records.ts';
import { email, fail } from '../../kit/mail-input.ts';

const MAX_RECIPIENTS = 100;

/** Addresses given as a list or as one text, separated by commas or semicolons. */
export function recipients(value: unknown, field: string, required = false): string[] {
  if (value === undefined || value === null || value === '') {
    return required ? fail('Добавьте получателя') : [];
  }
  const entries: unknown[] = Array.isArray(value) ? value : String(value).split(/[,;]/);
  if (entries.length > MAX_RECIPIENTS) return fail('Не более 100 получателей');
  if (required && entries.length === 0) return fail(`Не заполнено поле ${field}`);
  return entries.map((entry) => email(isRecord(entry) ? entry.address : entry));
}
