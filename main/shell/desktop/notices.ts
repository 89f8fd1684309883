import { Notification } from 'electron';
import type { Notices } from '../desktop-shell.ts';

/** More than the system lists. */
const KEPT = 100;

/** Keeps the notices from being garbage-collected, because their click listeners would go too. */
const shown = new Set<Notification>();

export const notices: Notices = {
  async supported() {
    return Notification.isSupported();
  },
  async show({ title, body, onClick }) {
    const notice = new Notification({ title, body });
    const release = () => shown.delete(notice);
    shown.add(notice);
    const [oldest] = shown;
    if (oldest && shown.size > KEPT) shown.delete(oldest);
    notice.on('click', () => release() && onClick());
    notice.on('close', ({ reason }) => {
      // After a timeout, Windows keeps the notice in its list for days, where it can still be clicked.
      if (reason !== 'timedOut') release();
    });
    notice.on('failed', release);
    notice.show();
  },
};
