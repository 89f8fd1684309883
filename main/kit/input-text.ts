import { UserError } from '../../shared/user-error.ts';

/** A text of the page, as it was given. `label` names the field for the user. */
export function inputText(value: unknown, label: string, maximum = 1000): string {
  if (typeof value !== 'string' || value.length > maximum || value.includes('\0')) {
    throw new UserError(`Некорректное поле: ${label}`);
  }
  return value;
}
