import type { MessageRef } from '../../shared/mail/message.ts';
import type { Notices, OpenAddress } from '../shell/desktop-shell.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { ProductAnnouncement } from './announcement-poll.ts';
import type { NewMailNotice } from './new-mail-poll.ts';
import { notificationText } from './notification-text.ts';

export type MailReminderNotice = {
  syncOwner: string;
  id: string;
  subject?: string;
  /** The message that was just marked as unread. */
  message?: MessageRef;
  showNative: boolean;
  refreshMailbox: boolean;
};

type Dependencies = {
  appName: string;
  openAddress: OpenAddress;
  notices: Notices;
  mainWindow: Pick<MainWindow, 'reveal' | 'send' | 'current' | 'isEnding'>;
};

/** Shows desktop notifications. A click opens the message or page they are about. */
export function createDesktopNotices({ notices, mainWindow, openAddress, appName }: Dependencies) {
  async function showNotification(title: string, body: string, onClick: () => void): Promise<void> {
    if (await notices.supported()) await notices.show({ title, body, onClick });
  }
  return {
    supported: notices.supported,
    isEnding: mainWindow.isEnding,
    showProductNotification({ title, body, url }: Omit<ProductAnnouncement, 'id'>): Promise<void> {
      return showNotification(`${appName} · ${title}`, body, async () => {
        if (mainWindow.isEnding() || !mainWindow.current()) return;
        if (url) await openAddress(url).catch(() => {});
        else await mainWindow.reveal();
      });
    },
    /** The page has to mark the letter as unread even if no notification may be shown. */
    async showReminder(reminder: MailReminderNotice): Promise<void> {
      const { syncOwner, id, message, subject = '', showNative, refreshMailbox } = reminder;
      if (mainWindow.isEnding() || !mainWindow.current()) return;
      if (refreshMailbox) mainWindow.send('mail:reminder-due', { syncOwner, id, message });
      if (!showNative) return;
      const body = notificationText(subject) || 'Пора вернуться к письму';
      await showNotification('Напоминание о письме', body, async () => {
        if (await mainWindow.reveal()) mainWindow.send('mail:open-reminder-notification', { syncOwner, id });
      }).catch(() => {});
    },
    /** A click only shows the window, because the notification text says what to do. */
    showAdvice({ title, body }: { title: string; body: string }): Promise<void> {
      return showNotification(title, body, mainWindow.reveal);
    },
    showNewMail({ title, body, message }: NewMailNotice): Promise<void> {
      return showNotification(title, body, async () => {
        if (await mainWindow.reveal()) mainWindow.send('mail:open-notification', message);
      });
    },
  };
}
