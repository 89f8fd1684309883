import type { Notices } from '../shell/desktop-shell.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { NewMailNotice } from './new-mail-poll.ts';

type Dependencies = { notices: Notices; mainWindow: Pick<MainWindow, 'reveal' | 'send'> };

/** Shows notices on the desktop. A click brings the user to what the notice is about. */
export function createDesktopNotices({ notices, mainWindow }: Dependencies) {
  async function show(title: string, body: string, onClick: () => unknown): Promise<void> {
    if (!(await notices.supported())) return;
    await notices.show({
      title,
      body,
      ended: (how) => {
        if (how === 'clicked') onClick();
      },
    });
  }
  return {
    show,
    showNewMail({ title, body, message }: NewMailNotice): Promise<void> {
      return show(title, body, async () => {
        if (await mainWindow.reveal()) mainWindow.send('mail:open-notification', message);
      });
    },
  };
}
