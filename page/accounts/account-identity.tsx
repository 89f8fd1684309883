import { useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { UpdateAccountInput } from '../../shared/accounts/operations.ts';
import { EmojiColorField } from '../emoji/emoji-color-field.tsx';

/** The name and mark of an account while they are being edited. */
export function useIdentity(account: PublicMailAccount) {
  const [name, setName] = useState(account.displayName);
  const [emoji, setEmoji] = useState(account.emoji ?? '');
  const [color, setColor] = useState(account.color ?? '');
  const displayName = name.trim();
  // An unchanged mark isn't sent: the main process takes a sent one for an edit that needs no connection test.
  const badge: Pick<UpdateAccountInput, 'emoji' | 'color'> = {
    ...(emoji.trim() !== (account.emoji ?? '') && { emoji: emoji.trim() }),
    ...(color.toLowerCase() !== (account.color ?? '').toLowerCase() && { color }),
  };
  return {
    displayName,
    badge,
    badgeChanged: Object.keys(badge).length > 0,
    nameChanged: displayName !== '' && displayName !== account.displayName,
    fields: { name, setName, emoji, setEmoji, color, setColor },
  };
}
export type Identity = ReturnType<typeof useIdentity>;

export function IdentityFields({ identity, busy }: { identity: Identity; busy: boolean }) {
  const { name, setName, emoji, setEmoji, color, setColor } = identity.fields;
  return (
    <>
      <label className="field">
        Название аккаунта
        <input
          required
          maxLength={120}
          autoComplete="off"
          value={name}
          disabled={busy}
          onChange={({ target }) => setName(target.value)}
        />
      </label>
      <EmojiColorField
        value={emoji}
        onChange={setEmoji}
        color={color}
        onColorChange={setColor}
        disabled={busy}
      />
    </>
  );
}
