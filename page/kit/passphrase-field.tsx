import { TextField } from './text-field.tsx';

export const PASSPHRASE_MIN = 12;

type Props = {
  label?: string;
  /** Whether the phrase is chosen here, or opens a file that has one. */
  isNew: boolean;
  value: string;
  disabled: boolean;
  onChange: (phrase: string) => void;
};

/** The phrase that protects a file which the user takes along. */
export function PassphraseField({ label = 'Фраза для файла', isNew, ...field }: Props) {
  return (
    <TextField
      {...field}
      label={label}
      type="password"
      autoComplete={isNew ? 'new-password' : 'current-password'}
      placeholder={`Не менее ${PASSPHRASE_MIN} символов`}
      required
      minLength={PASSPHRASE_MIN}
      maxLength={1024}
    />
  );
}
