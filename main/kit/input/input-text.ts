import { UserError } from '../../../shared/user-error.ts';

/** Validates text from the page. `label` names the field in the error message. */
export function inputText(value: unknown, label: string, maximum = 1000): string {
  if (typeof value !== 'string' || value.length > maximum || value.includes('\0')) {
    throw new UserError(`Некорректное поле: ${label}`);
  }
  return value;
}
