import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { UpdateAccountInput } from '../../shared/accounts/operations.ts';
import { EmojiColorField, editedBadge } from '../emoji/emoji-color-field.tsx';
import { TextField } from '../kit/controls/text-field.tsx';

/** What the user hasn't edited follows the account, because another computer may change it while the dialog is open. */
export function useIdentity(account: PublicMailAccount) {
  const [name = account.displayName, setName] = useState<string>();
  const [mark = editedBadge(account), setMark] = useState<Required<Badge>>();
  const displayName = name.trim();
  // An unchanged mark isn't sent, because the main process would treat the edit as one of the mark and skip the
  // connection test.
  const { emoji, color } = mark;
  const badge: Pick<UpdateAccountInput, 'emoji' | 'color'> = {
    ...(emoji.trim() !== (account.emoji ?? '') && { emoji: emoji.trim() }),
    ...(color.toLowerCase() !== (account.color ?? '').toLowerCase() && { color }),
  };
  return {
    displayName,
    badge,
    badgeChanged: Object.keys(badge).length > 0,
    nameChanged: displayName !== '' && displayName !== account.displayName,
    fields: { name, setName, mark, setMark },
  };
}

type Props = {
  name: string;
  setName: (name: string) => void;
  mark: Required<Badge>;
  setMark: (mark: Required<Badge>) => void;
  busy: boolean;
};

export function IdentityFields({ name, setName, mark, setMark, busy }: Props) {
  return (
    <>
      <TextField
        label="Название аккаунта"
        required
        maxLength={120}
        value={name}
        disabled={busy}
        onChange={setName}
      />
      <EmojiColorField value={mark} onChange={setMark} disabled={busy} />
    </>
  );
}
