import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import type { MailboxAppearance } from '../../../shared/accounts/mailbox-appearance.ts';
import type { AppearancePreferences } from '../../../shared/appearance/appearance.ts';
import type { SignatureSettings } from '../../../shared/compose/signature.ts';
import type { ExternalImagePreferences } from '../../../shared/mail/external-images.ts';
import type { FolderAppearances } from '../../../shared/mail/folder.ts';
import type { SavedSearch } from '../../../shared/search/saved-search.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { PortableComposePreferences } from '../settings/portable-settings.ts';
import type { Written } from './three-way.ts';

/** The settings around connected mailboxes. They name a mailbox by its connection id, which all devices know. */
export type MailboxSettings = {
  mailboxAppearance: Record<string, MailboxAppearance>;
  /** An empty name: the mailbox has none of its own. */
  senderDisplayNames: Record<string, string>;
  /** An empty mark: the folder has none, whatever an older value said. */
  folderAppearances: FolderAppearances;
  externalImagePreferences: Record<string, ExternalImagePreferences>;
  accountGroups: AccountGroup[];
  railFavoriteAccounts: string[];
  savedSearches: SavedSearch[];
  /** In the order of the ids: the order that a profile keeps them in changes with every letter sent. */
  composePreferences: PortableComposePreferences[];
  signatures: SignatureSettings;
};

/** One version of what the devices share. Without a connected mailbox that is only the look of the program. */
export type WorkspaceProjection = { appearance: Partial<AppearancePreferences> } & Partial<MailboxSettings>;

/** What this computer and the service last agreed on. */
export type SharedSettingsRecord = {
  ownerId: string;
  applied: WorkspaceProjection;
  /** The service's document was at least as new as this. */
  revision?: number;
  dataGeneration?: string;
  /** Groups that stay on this computer. */
  localGroupIds?: string[];
};

/** Writes to the service that may have arrived without an answer, the newest last. */
export type UnansweredWrites = { ownerId: string; writes: readonly Written<WorkspaceProjection>[] };

/** The side that wins where both changed the same: this program or the browser. */
export type Side = 'windows' | 'browser';

export class SharedSettingsConflict extends UserError {
  /** Whether the user can settle it by choosing a side. */
  readonly canResolve: boolean;
  /** Stands for all that the choice would be made from. */
  readonly fingerprint: string | undefined;

  constructor(canResolve: boolean, fingerprint?: string) {
    super('Настройки почты изменились в Windows и браузере. Оба варианта сохранены.', {
      code: 'WORKSPACE_CONFLICT',
    });
    this.canResolve = canResolve;
    this.fingerprint = fingerprint;
  }
}

export function unreadableSettings(cause?: unknown): UserError {
  return new UserError('Не удалось открыть настройки Velmora Mail из браузера.', { cause });
}

export function hasMailboxes(
  settings: WorkspaceProjection,
): settings is WorkspaceProjection & MailboxSettings {
  return settings.accountGroups !== undefined;
}
