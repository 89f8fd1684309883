/*
 * Builds the reader's actions for attachments, links and external pictures on top of the shared
 * workspace. Work outside the page goes through the desktop bridge, and its outcome ends up as a
 * toast, an error or changed state. Decisions on pictures have two levels: one override in the
 * state for a single message, and rules saved per account.
 */
import { type ExternalImagePreferences, exactSender } from '../../shared/mail/external-images.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import { formatCalendarImportSummary } from '../calendar/import-summary.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { messageKey } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';

/**
 * Merges the actions into the Workspace type. The type follows from the return value of
 * createReaderActions, so a new action needs no second declaration.
 */
declare module '../workspace/workspace.ts' {
  interface Workspace {
    reading: ReturnType<typeof createReaderActions>;
  }
}

export function createReaderActions(workspace: WorkspaceBase) {
  const { get, set, patchSnapshot, openModal } = workspace;

  async function saveAttachmentFile(attachment: AttachmentRef): Promise<void> {
    workspace.showError('');
    // The toast depends on the bridge's answer: a falsy one ends the action without a message.
    await workspace.reporting(
      requireDesktopBridge()
        .saveAttachment(attachment)
        .then((saved) => saved && workspace.showToast('Вложение сохранено')),
    );
  }

  /** Imports the events of an attached file and opens the calendar, unless the user has moved on by then. */
  async function importCalendarAttachment(attachment: AttachmentRef): Promise<void> {
    // Admits one import at a time: a second call returns at once, and the finally block lowers the
    // flag after success and failure alike.
    if (get().calendarImportBusy) return;
    set({ calendarImportBusy: true });
    try {
      const result = await requireDesktopBridge().importCalendarAttachment(attachment);
      const notice = formatCalendarImportSummary(result);
      // Asked after the await, so it reflects what is open now and not when the import began. An
      // open dialog is enough to reduce the result to a toast.
      if (!workspace.hasModal('calendar') || get().dialogs.length > 0) workspace.showToast(notice);
      else
        openModal('calendar', {
          ...(result.firstStart && { initialStart: result.firstStart }),
          initialNotice: notice,
        });
    } catch (failure) {
      workspace.showError(errorMessage(failure));
    } finally {
      set({ calendarImportBusy: false });
    }
  }

  function openLink(address: string): void {
    void workspace.reporting(requireDesktopBridge().openExternal(address));
  }

  /** Shows or hides the pictures of this message only. */
  const overrideImages = (message: OpenMessage, enabled: boolean) =>
    set({ imageOverride: { key: messageKey(message), enabled } });

  /** Adds or removes the rule that always loads pictures of a sender or a domain. */
  async function toggleImageRule(message: OpenMessage, kind: 'sender' | 'domain'): Promise<void> {
    const { accountId } = message;
    const sender = exactSender(message.from.address);
    if (!sender) return;
    const bridge = requireDesktopBridge();
    // Read anew for each change and also sent back as base, so the bridge receives the starting
    // point together with the result.
    const base = await bridge.getExternalImagePreferences(accountId);
    const [list, entry] =
      kind === 'sender' ? (['senders', sender.address] as const) : (['domains', sender.domain] as const);
    const trusted = base[list].includes(entry);
    // Adding an entry in mode 'block' also changes the mode to 'trusted'; removing one leaves the
    // mode alone. From 'block' with no senders, the first toggle gives 'trusted' with one sender,
    // and the second gives 'trusted' with none.
    const preferences: ExternalImagePreferences = {
      ...base,
      mode: !trusted && base.mode === 'block' ? 'trusted' : base.mode,
      [list]: trusted ? base[list].filter((known) => known !== entry) : [...base[list], entry],
    };
    const saved = await bridge.setExternalImagePreferences({ ...preferences, accountId, base });
    patchSnapshot({
      externalImagePreferences: { ...get().snapshot.externalImagePreferences, [accountId]: saved },
    });
    // The rule replaces an override for this same message; an override for another message stays.
    if (get().imageOverride?.key === messageKey(message)) set({ imageOverride: undefined });
    workspace.showToast(
      trusted ? 'Разрешение для изображений убрано' : 'Правило загрузки изображений сохранено',
    );
  }

  return { saveAttachmentFile, openLink, importCalendarAttachment, overrideImages, toggleImageRule };
}
