import {
  Archive,
  ArchiveRestore,
  FolderInput,
  type LucideIcon,
  Mail,
  MailOpen,
  OctagonAlert,
  ShieldCheck,
  Star,
  StarOff,
  Trash2,
} from 'lucide-react';
import type { MailActionKind } from '../../../shared/mail/listing.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { ContextMenuAction } from '../../kit/overlays/context-menu.tsx';
import type { PlaceTest } from './message-place.ts';

export type BulkActionId =
  'read' | 'unread' | 'archive' | 'move' | 'spam' | 'notSpam' | 'trash' | 'restore' | 'star' | 'unstar';

type Definition = {
  label: string;
  icon: LucideIcon;
  applies(message: MessageSummary, liesIn: PlaceTest): boolean;
  /** Whether the action stands in the toolbar instead of its menu. */
  primary(selected: readonly MessageSummary[], liesIn: PlaceTest): boolean;
  sent: { action: MailActionKind; destination?: string };
  done: string;
  destructive?: true;
};

const always = () => true;
const never = () => false;
const all = (selected: readonly MessageSummary[], test: (message: MessageSummary) => boolean) =>
  selected.length > 0 && selected.every(test);

/** Used by toolbar, menu, keys and drag. */
export const MESSAGE_ACTIONS: Record<BulkActionId, Definition> = {
  read: {
    label: 'Отметить выбранные письма прочитанными',
    icon: MailOpen,
    applies: (message) => !message.read,
    primary: (selected) => selected.some(({ read }) => !read) || selected.length === 0,
    sent: { action: 'read' },
    done: 'Отмечено прочитанными',
  },
  unread: {
    label: 'Отметить выбранные письма непрочитанными',
    icon: Mail,
    applies: (message) => message.read,
    primary: (selected) => all(selected, ({ read }) => read),
    sent: { action: 'unread' },
    done: 'Отмечено непрочитанными',
  },
  archive: {
    label: 'Архивировать выбранные письма',
    icon: Archive,
    applies: (message, liesIn) => !liesIn(message, 'Archive'),
    primary: always,
    sent: { action: 'archive' },
    done: 'Перемещено',
  },
  move: {
    label: 'Переместить выбранные письма',
    icon: FolderInput,
    applies: always,
    primary: always,
    sent: { action: 'move' },
    done: 'Перемещено',
  },
  spam: {
    label: 'В спам',
    icon: OctagonAlert,
    applies: (message, liesIn) => !liesIn(message, 'Junk'),
    primary: (selected, liesIn) => !all(selected, (message) => liesIn(message, 'Junk')),
    sent: { action: 'spam' },
    done: 'Перемещено в спам',
  },
  notSpam: {
    label: 'Не спам',
    icon: ShieldCheck,
    applies: (message, liesIn) => liesIn(message, 'Junk'),
    primary: (selected, liesIn) => all(selected, (message) => liesIn(message, 'Junk')),
    sent: { action: 'move', destination: 'INBOX' },
    done: 'Возвращено во входящие',
  },
  trash: {
    label: 'В корзину',
    icon: Trash2,
    applies: (message, liesIn) => !liesIn(message, 'Trash'),
    primary: (selected, liesIn) => !all(selected, (message) => liesIn(message, 'Trash')),
    sent: { action: 'trash' },
    done: 'Перемещено в корзину',
    destructive: true,
  },
  restore: {
    label: 'Вернуть во входящие',
    icon: ArchiveRestore,
    applies: (message, liesIn) => liesIn(message, 'Trash') || liesIn(message, 'Archive'),
    primary: (selected, liesIn) => all(selected, (message) => liesIn(message, 'Trash')),
    sent: { action: 'move', destination: 'INBOX' },
    done: 'Возвращено во входящие',
  },
  star: {
    label: 'Добавить в избранное',
    icon: Star,
    applies: (message) => !message.starred,
    primary: never,
    sent: { action: 'star' },
    done: 'Добавлено в избранное',
  },
  unstar: {
    label: 'Убрать из избранного',
    icon: StarOff,
    applies: (message) => message.starred,
    primary: never,
    sent: { action: 'unstar' },
    done: 'Убрано из избранного',
  },
};

export type BulkAction = ContextMenuAction & { id: BulkActionId | 'rule' | 'backup'; placement?: 'primary' };
