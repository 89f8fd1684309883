import { Notification } from 'electron';
import type { Notices } from '../desktop-shell.ts';

/** How long a notice may wait in the system's list for a click. */
const KEPT_FOR = 10 * 60_000;

/** Keeps the notices from being garbage-collected, because their click listeners would go too. */
const shown = new Set<Notification>();

export const notices: Notices = {
  async supported() {
    return Notification.isSupported();
  },
  async show({ title, body, onClick }) {
    const notice = new Notification({ title, body });
    const release = () => {
      clearTimeout(timer);
      return shown.delete(notice);
    };
    const timer = setTimeout(release, KEPT_FOR).unref();
    shown.add(notice);
    notice.on('click', () => release() && onClick());
    notice.on('close', ({ reason }) => {
      // After a timeout, Windows keeps the notice in its list, where it can still be clicked.
      if (reason !== 'timedOut') release();
    });
    notice.on('failed', release);
    notice.show();
  },
};
