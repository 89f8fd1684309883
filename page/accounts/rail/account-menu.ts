import { Copy, Settings, Star, StarOff } from 'lucide-react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { ContextMenuAction } from '../../kit/overlays/context-menu.tsx';

type Options = {
  /** Undefined actions are not shown. */
  onEdit: ((account: PublicMailAccount) => void) | undefined;
  onCopyEmail: ((account: PublicMailAccount) => void) | undefined;
  isFavorite: boolean;
  onFavorite: (favorite: boolean) => void;
};

/** The menu of an account, wherever it appears in the rail. */
export function accountMenuActions(account: PublicMailAccount, options: Options): ContextMenuAction[] {
  const { onEdit, onCopyEmail, isFavorite, onFavorite } = options;
  return [
    ...(onEdit ? [{ label: 'Настройки аккаунта', icon: Settings, run: () => onEdit(account) }] : []),
    ...(onCopyEmail ? [{ label: 'Скопировать email', icon: Copy, run: () => onCopyEmail(account) }] : []),
    isFavorite
      ? { label: 'Убрать из избранного', icon: StarOff, run: () => onFavorite(false) }
      : { label: 'Добавить в избранное', icon: Star, run: () => onFavorite(true) },
  ];
}
