/*
 * Builds a required password input on `TextField`. The spread comes first, so callers can't change
 * its type or length limits.
 */
import { TextField } from './text-field.tsx';

/**
 * Used for both the placeholder and `minLength`, so the hint matches the rule.
 */
export const PASSPHRASE_MIN = 12;

type Props = {
  label?: string;
  autoComplete?: 'new-password' | 'current-password' | 'off';
  value: string;
  disabled: boolean;
  onChange: (phrase: string) => void;
};

export function PassphraseField({
  label = 'Фраза для файла',
  autoComplete = 'new-password',
  ...field
}: Props) {
  return (
    <TextField
      {...field}
      label={label}
      type="password"
      autoComplete={autoComplete}
      placeholder={`Не менее ${PASSPHRASE_MIN} символов`}
      required
      minLength={PASSPHRASE_MIN}
      maxLength={1024}
    />
  );
}
