import { isMailAddress, withoutUnseenSigns } from '../../../shared/mail/mail-address.ts';
import { isRecord } from '../../../shared/records.ts';
import { cleanString, fail } from '../../kit/mail-input.ts';

const MAX_RECIPIENTS = 100;

/** Addresses given as a list or as one text, separated by commas or semicolons. */
export function recipients(value: unknown, field: string, required = false): string[] {
  if (value === undefined || value === null || value === '') {
    return required ? fail('Добавьте получателя') : [];
  }
  const entries: unknown[] = Array.isArray(value) ? value : listedAddresses(String(value));
  if (entries.length > MAX_RECIPIENTS) return fail('Не более 100 получателей');
  if (required && entries.length === 0) return fail(`Не заполнено поле ${field}`);
  const addresses = entries.map((entry) => (isRecord(entry) ? entry.address : entry));
  return addresses.map((address, index) => recipient(address, addresses[index - 1]));
}

/** In lists copied from other programs a semicolon ends the last address too. */
const listedAddresses = (text: string) => withoutUnseenSigns(text).replace(/;\s*$/, '').split(/[,;]/);

function recipient(value: unknown, before: unknown): string {
  // After a comma that nothing follows.
  if (typeof value === 'string' && value.trim() === '' && typeof before === 'string') {
    return fail(`Укажите корректный email после «${before.trim()}»`);
  }
  const address = cleanString(value, 'email', 320);
  if (isMailAddress(address)) return address;
  // Among many addresses nobody finds the wrong one.
  return fail(`Укажите корректный email вместо «${address}»`);
}
