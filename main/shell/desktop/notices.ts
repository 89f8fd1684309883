import { Notification } from 'electron';
import type { Notices } from '../desktop-shell.ts';

/** A notice may wait in the system's list for a click, but not for ever. */
const KEPT_FOR = 10 * 60_000;

/** What nothing refers to any more is cleared away, and the click on it with it. */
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
      // Windows has only moved it to its list.
      if (reason !== 'timedOut') release();
    });
    notice.on('failed', release);
    notice.show();
  },
};
