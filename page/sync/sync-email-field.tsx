/*
 * A text field preset for the sync account's address. The presets follow the spread props, so the
 * sign-in and recovery forms get the same limits and autofill.
 */
import type { Ref } from 'react';
import { TextField } from '../kit/controls/text-field.tsx';

type Props = {
  value: string;
  disabled: boolean;
  readOnly?: boolean;
  ref?: Ref<HTMLInputElement>;
  onChange: (email: string) => void;
};

export function SyncEmailField(props: Props) {
  return (
    <TextField
      {...props}
      label="Email аккаунта приложения"
      type="email"
      autoComplete="username"
      placeholder="name@example.com"
      required
      maxLength={254}
    />
  );
}
