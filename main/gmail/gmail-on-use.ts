import { loadedOnce } from '../kit/loaded-once.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { mailProviderThrough } from '../mail/mail-provider-through.ts';
import type { createGmail } from './gmail.ts';

type Gmail = ReturnType<typeof createGmail>;

/** Gmail, loaded when the first of its mailboxes is asked for something: reading letters is a large part of the process. */
export function createGmailOnUse(dependencies: Parameters<typeof createGmail>[0]): Gmail {
  const { get: ready, getIfLoaded } = loadedOnce(async (): Promise<Gmail> => {
    const { createGmail } = await import('./gmail.ts');
    return createGmail(dependencies);
  });
  const {
    readAttachment,
    sendMessage,
    fileSentCopy,
    resolveMailReminder,
    withArchiveMailbox,
    ...operations
  } = mailProviderThrough(async (_, call) => call((await ready()).mail as Gmail['mail'] & MailProvider));
  return {
    mail: {
      ...operations,
      restoreMailFolderPath: async (...input) => (await ready()).mail.restoreMailFolderPath(...input),
      noteAccessFailure: async (...input) => (await ready()).mail.noteAccessFailure(...input),
      sendRawMessage: async (...input) => (await ready()).mail.sendRawMessage(...input),
      executeQueuedMutation: async (...input) => (await ready()).mail.executeQueuedMutation(...input),
    },
    archiveSource: {
      archiveCatalog: async (...input) => (await ready()).archiveSource.archiveCatalog(...input),
      archivePage: async (...input) => (await ready()).archiveSource.archivePage(...input),
      archiveChanges: async (...input) => (await ready()).archiveSource.archiveChanges(...input),
      archiveInspect: async (...input) => (await ready()).archiveSource.archiveInspect(...input),
      archiveRaw: async (...input) => (await ready()).archiveSource.archiveRaw(...input),
    },
    reminders: {
      reminderEmailId: async (...input) => (await ready()).reminders.reminderEmailId(...input),
      resolveMailReminder: async (...input) => (await ready()).reminders.resolveMailReminder(...input),
    },
    close: async () => (await getIfLoaded())?.close(),
  };
}
