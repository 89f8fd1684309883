import { hash } from 'node:crypto';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { changeIf } from '../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { SyncRequest } from '../sync/service/sync-transport.ts';
import { isExpired, sameSession } from '../sync/session/session-keeper.ts';
import { isQuietNow } from './quiet-now.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The last announcement shown, by the hash of the sync account's address. */
    announcementCursors?: Record<string, number>;
  }
}

const MAX_PAGE = 50;

export type ProductAnnouncement = {
  id: number;
  title: string;
  body: string;
  /** A page to open. Always an https address. */
  url: string | null;
};

type Dependencies = ProfileStore & {
  request: SyncRequest;
  /** Whether this desktop can show notifications. Otherwise nothing is marked as shown. */
  canNotify(): Promise<boolean>;
  notify(announcement: ProductAnnouncement): Promise<unknown>;
};

/**
 * Shows announcements from the makers of the program to users of the sync service. Each is marked as shown
 * beforehand, so that none appears twice.
 */
export function createAnnouncementPoll(dependencies: Dependencies) {
  const { load, mutate, request, canNotify, notify } = dependencies;

  return async (isWanted: () => boolean): Promise<void> => {
    const started = await load();
    const session = started.sync;
    const isCurrent = ({ sync, notificationPreferences: stored, accounts }: ProfileDocument) =>
      isWanted() &&
      session !== undefined &&
      sync !== undefined &&
      sameSession(sync, session) &&
      !isExpired(sync) &&
      !isQuietNow(notificationPreferences(stored, accounts));
    if (!session?.email || !isCurrent(started) || !(await canNotify())) return;

    const key = hash('sha256', session.email.trim().toLowerCase());
    const cursor = cursorOf(started, key);
    const page = await request(session, `/v1/announcements?after=${cursor}`, { optional: true });
    const announcements = readAnnouncements(page, cursor);
    if (announcements.length === 0 || !isCurrent(await load())) return;

    let fresh: ProductAnnouncement[] = [];
    await changeIf(mutate, (profile) => {
      if (!isCurrent(profile)) return false;
      const shown = cursorOf(profile, key);
      fresh = announcements.filter(({ id }) => id > shown);
      const last = fresh.at(-1);
      if (last) profile.announcementCursors = { ...profile.announcementCursors, [key]: last.id };
      return last !== undefined;
    });
    if (!isCurrent(await load())) return;
    // The desktop may refuse to show them.
    for (const announcement of fresh) await notify(announcement).catch(() => {});
  };
}

function cursorOf({ announcementCursors: cursors }: ProfileDocument, key: string): number {
  const cursor = isRecord(cursors) ? cursors[key] : undefined;
  return Number.isSafeInteger(cursor) && Number(cursor) > 0 ? Number(cursor) : 0;
}

const invalid = () => new UserError('Некорректный ответ сервера с объявлениями.');

/**
 * Reads a page of announcements. If one is invalid or out of order the whole page is ignored, because it could hide
 * an announcement for good.
 */
function readAnnouncements(page: unknown, cursor: number): ProductAnnouncement[] {
  if (page === undefined) return [];
  const entries = isRecord(page) ? page.announcements : undefined;
  if (!Array.isArray(entries) || entries.length > MAX_PAGE) throw invalid();
  let previous = cursor;
  return entries.map((entry) => {
    const { id, title, body, url } = isRecord(entry) ? entry : {};
    if (!Number.isSafeInteger(id) || Number(id) <= previous) throw invalid();
    previous = Number(id);
    return { id: previous, title: line(title, 80), body: line(body, 240), url: webAddress(url) };
  });
}

function line(value: unknown, maxLength: number): string {
  const text = typeof value === 'string' && value.length <= maxLength ? value : '';
  const clean = text.replace(/[\u0000-\u001f\u007f]+/g, ' ').trim();
  if (clean === '') throw invalid();
  return clean;
}

function webAddress(value: unknown): string | null {
  const address = typeof value === 'string' && value.length <= 4_096 ? URL.parse(value) : null;
  const isPlain = address?.protocol === 'https:' && !address.username && !address.password;
  return isPlain ? address.href : null;
}
