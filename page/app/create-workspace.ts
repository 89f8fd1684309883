import { createGroupActions } from '../accounts/group-actions.ts';
import { createFolderActions } from '../folders/folder-actions.ts';
import { createMessageList } from '../messages/create-message-list.ts';
import { createSelectionActions } from '../messages/selection/selection-actions.ts';
import { createReaderActions } from '../reading/reader-actions.ts';
import { createReminderActions } from '../reminders/reminder-actions.ts';
import { createSearchActions } from '../search/search-actions.ts';
import { desktopMail, type MailService } from '../workspace/mail-service.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { createWorkspaceBase } from '../workspace/workspace-base.ts';
import { hasModal } from './dialogs.tsx';

export function createWorkspace(mail: MailService = desktopMail): Workspace {
  const base = createWorkspaceBase({ mail, hasModal });
  const messages = createMessageList(base);
  return {
    ...base,
    messages,
    selection: createSelectionActions(base, messages),
    search: createSearchActions(base),
    reading: createReaderActions(base),
    folders: createFolderActions(base),
    accounts: createGroupActions(base),
    reminders: createReminderActions(base, messages),
  };
}
