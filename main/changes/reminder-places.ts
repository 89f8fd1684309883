import type { MessagePlace } from '../../shared/mail/message.ts';
import type { UndoMove } from '../mail/mail-provider.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { StoredReminder } from '../reminders/local-mail-reminders.ts';

export function remindersOf(profile: ProfileDocument): StoredReminder[] {
  return profile.localMailReminders ?? [];
}

type FromFolder = Pick<MessagePlace, 'folder' | 'uidValidity'>;

/** A reminder stays with its message when that is moved. */
export function followMovedMessages(
  profile: ProfileDocument,
  accountId: string,
  from: FromFolder,
  moves: readonly UndoMove[],
): void {
  for (const { locator } of remindersOf(profile)) {
    const { connectionId, folder, uid, uidValidity } = locator;
    if (connectionId !== accountId || folder !== from.folder || uidValidity !== from.uidValidity) continue;
    const move = moves.find(({ sourceUid }) => sourceUid === uid);
    if (move) Object.assign(locator, { folder: move.folder, uid: move.uid, uidValidity: move.uidValidity });
  }
}

export function followRenamedFolders(
  profile: ProfileDocument,
  accountId: string,
  newPaths: ReadonlyMap<string, string | null>,
): void {
  for (const { locator } of remindersOf(profile)) {
    if (locator.connectionId === accountId) locator.folder = newPaths.get(locator.folder) ?? locator.folder;
  }
}
